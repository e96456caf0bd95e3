/** A sheet's pages handed on, as a PDF or to the printer. A line says that they are being made; the sheet can be worked on. */
import type { PdfAnswer, PrintAnswer } from '../../bridge/types.ts';
import { qor } from '../app/bridge.ts';
import { type Chosen, read } from '../app/command.ts';
import { note } from '../app/note.ts';
import type { Feature } from '../app/types.ts';
import { sayInPreview } from './preview.ts';

type Way<Answer> = {
  readonly going: string;
  readonly failed: string;
  readonly ask: (chosen: Chosen) => Promise<Answer>;
  readonly done: (answer: Extract<Answer, { readonly ok: true }>) => string;
};

const PDF: Way<PdfAnswer> = {
  going: 'Making the PDF…',
  failed: 'The PDF could not be made.',
  ask: ({ book, sheet }) => qor.savePdf(book, sheet),
  done: ({ says }) => says,
};

const PRINT: Way<PrintAnswer> = {
  going: 'Drawing the pages for the printer…',
  failed: 'The pages could not be printed.',
  ask: ({ book, sheet }) => qor.print(book, sheet),
  done: ({ pages }) => (pages === 1 ? 'The page went to the printer.' : `${pages} pages went to the printer.`),
};

/** What the line says now; a second press meanwhile starts nothing. */
let going: string | null = null;

/** In the preview too, which lies over the line. */
function say(words: string | null): void {
  note(words);
  sayInPreview(words);
}

function handOn<Answer extends PdfAnswer | PrintAnswer>(way: Way<Answer>): () => Promise<void> {
  return async () => {
    if (going !== null) return;
    going = way.going;
    try {
      const answer = await read(async chosen => {
        say(way.going);
        const answered = await way.ask(chosen).catch(() => null);
        going = null;
        if (answered === null || 'canceled' in answered) say(null);
        else if (!answered.ok) sayInPreview(answered.why);
        return answered;
      }, way.failed);
      if (answer !== null) say(way.done(answer as unknown as Extract<Answer, { readonly ok: true }>));
    } finally {
      going = null;
    }
  };
}

const [pdf, print] = [handOn(PDF), handOn(PRINT)];

export const pagesOutFeature: Feature = {
  actions: { 'save-pdf': pdf, 'preview-pdf': pdf, print, 'preview-print': print },
  follows: {
    // A change puts the line away.
    changed: () => {
      if (going !== null) note(going);
    },
  },
};
