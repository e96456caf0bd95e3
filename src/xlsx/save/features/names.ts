/**
 * Names made, changed and taken away, read back: each that is meant stands once, as it was made and where Excel keeps it, no
 * other is left, and the document's own list of names follows.
 */
import { orNull } from '../../formula/unsupported.ts';
import { printNamed } from '../../rail/features/paper.ts';
import { standing } from '../../rail/state.ts';
import type { EntryOf } from '../../rail/types/entries.ts';
import { keyOfPlace } from '../../read/sheetplaces.ts';
import { attr, findTags, numberAttr } from '../../read/tags.ts';
import { appTitles, namedRangeTitles, withNamedRanges } from '../../tools/namedranges.ts';
import { compareNames, namesIn, sameName } from '../../tools/names.ts';
import type { NameElement, NamePlace } from '../../tools/types.ts';
import { renamedFormula } from '../cells.ts';
import { APP, without } from '../text.ts';
import type { BookCheck, ReadBack, Side } from '../types.ts';

type Named = NonNullable<EntryOf<'name'>['now']> & Pick<EntryOf<'name'>, 'hidden'>;

/** A name where its sheet stands now; null for one that went with its sheet. */
function placed<N extends NamePlace>({ now, opened }: BookCheck, name: N | null): N | null {
  if (name === null || name.scope < 0) return name;
  const key = keyOfPlace(name.scope, opened.book.sheets.length);
  const scope = now.findIndex(sheet => sheet.key === key);
  return scope < 0 ? null : { ...name, scope };
}

const idOf = ({ name, scope }: NamePlace): string => `${name.toLowerCase()}|${scope}`;

/** The workbook part without the names that changed, each known by its sheet's place on its side. */
function untouched(check: BookCheck, text: string, side: Side): string {
  const places = standing(check.rail, 'name').flatMap(({ was, now }) => [was, now]);
  const there = side === check.after ? places.map(one => placed(check, one)) : places;
  const touched = new Set(there.flatMap(one => (one ? idOf(one) : [])));
  const left = without(
    text,
    'definedName',
    tag => !touched.has(idOf({ name: attr(tag, 'name') ?? '', scope: numberAttr(tag, 'localSheetId') ?? -1 })),
  );
  return findTags(left, 'definedName').length === 0 ? without(left, 'definedNames') : left;
}

const same = (a: NamePlace, b: NamePlace): boolean => a.scope === b.scope && sameName(a.name, b.name);

/** How two names stand to each other; 0 where that is not known. Moved sheets leave those of one name as they were. */
function orderOf(check: BookCheck, one: NamePlace | undefined, other: NamePlace | undefined): number {
  if (!one || !other || (check.structural && sameName(one.name, other.name))) return 0;
  return orNull(() => compareNames(one, other)) ?? 0;
}

function wantedProblem(check: BookCheck, saved: readonly NameElement[], name: Named, placed: boolean): string | null {
  const found = saved.filter(one => same(one, name));
  const [got] = found;
  if (!got || found.length > 1) return `the workbook part names ${name.name} ${found.length} times, and should once`;
  const as = got.name === name.name && got.comment === name.comment && got.hidden === name.hidden;
  if (!as || !renamedFormula(name.text, got.text, check.map)) {
    return `the name ${name.name} is saved as ${got.name} standing for ${got.text}, and should stand for ${name.text}`;
  }
  const at = saved.indexOf(got);
  const right = !placed || (orderOf(check, saved[at - 1], got) <= 0 && orderOf(check, got, saved[at + 1]) <= 0);
  return right ? null : `the name ${name.name} is not where Excel puts it among the others`;
}

function namesProblems(check: BookCheck): string[] {
  const entries = standing(check.rail, 'name');
  if (entries.length === 0) return [];
  const saved = namesIn(check.after.text(check.after.book.workbookPart));
  const wanted = entries.flatMap(({ was, now, hidden }) => {
    const name = placed(check, now && { ...now, hidden });
    return name ? [{ name, putIn: was === null || was.name !== now?.name || was.scope !== now.scope }] : [];
  });
  const gone = entries.flatMap(({ was }) => placed(check, was) ?? []);
  const left = gone.filter(was => saved.some(one => same(one, was)) && !wanted.some(({ name }) => same(name, was)));
  // Names that only changed keep the places they had. Another program may have left them in any order: none is Excel's then.
  const had = namesIn(check.opened.text(check.opened.book.workbookPart));
  const inOrder = had.every((one, at) => orderOf(check, had[at - 1], one) <= 0);
  return [
    ...wanted.flatMap(({ name, putIn }) => wantedProblem(check, saved, name, putIn && inOrder) ?? []),
    ...left.map(({ name }) => `the name ${name} was taken away, and is still there`),
  ];
}

const listed = (names: readonly string[]): string => (names.length === 0 ? 'none' : names.join(', '));

/** What the document lists as the workbook's names, and what it would list were it Excel's own list. */
function titlesIn({ book, text }: Side): readonly [got: string, wanted: string] {
  const sheets = book.sheets.map(({ name }) => name);
  return [listed(appTitles(text(APP))), listed(namedRangeTitles(text(book.workbookPart), sheets))];
}

const names = ({ rail }: BookCheck): boolean => standing(rail, 'name').length + printNamed(rail).length > 0;

/** Only a list that was Excel's own is kept so. */
function titlesProblems(check: BookCheck): string[] {
  const { opened, after } = check;
  if (!names(check) || withNamedRanges(opened.text(APP), []) === null) return [];
  const [was, own] = titlesIn(opened);
  const [got, wanted] = titlesIn(after);
  return was !== own || got === wanted ? [] : [`${APP}: its named ranges are ${got}, and the workbook names ${wanted}`];
}

export const namesReadBack: ReadBack = {
  kinds: ['name'],
  claims: check => {
    if (standing(check.rail, 'name').length === 0) return null;
    const strips = new Map([
      [check.opened.book.workbookPart, (text: string, side: Side) => untouched(check, text, side)],
    ]);
    return { words: 'its names', strips };
  },
  book: namesProblems,
};

/** The document's own list of them, which also has what sheets print. */
export const namesListedReadBack: ReadBack = {
  kinds: [],
  claims: check =>
    names(check) && check.opened.has(APP) && check.changed.get(APP)
      ? { words: 'its named ranges', strips: new Map([[APP, text => withNamedRanges(text, []) ?? text]]) }
      : null,
  book: titlesProblems,
};
