// The system's printers, through its own `lp`: by its absolute path, its arguments as a list, the document on its input.
// Windows has no such program.

import { spawn } from 'node:child_process';
import { join } from 'node:path';

/** Where macOS and Linux keep `lp` and `lpstat`. */
const TOOLS = '/usr/bin';

export interface Printers {
  /** By name, the usual one first; null where the computer has no `lp`. */
  list(): Promise<readonly string[] | null>;
  /** Hands over a PDF. Answers null once the system has taken it, else what it complains of ('' for nothing). */
  print(job: PrinterJob): Promise<string | null>;
}

export interface PrinterJob {
  readonly printer: string;
  /** What the printer's list of jobs calls it. */
  readonly title: string;
  readonly pdf: Uint8Array;
  /** In points, across and down. */
  readonly paper: readonly [number, number];
}

export function systemPrinters(tools: string = TOOLS): Printers {
  return {
    async list() {
      const [names, usual] = await Promise.all([
        run(join(tools, 'lpstat'), ['-e']),
        run(join(tools, 'lpstat'), ['-d']),
      ]);
      if (names === null) return null;
      const all = names.said.split('\n').flatMap(line => line.trim() || []);
      const first = /: (\S+)\s*$/.exec(usual?.said ?? '')?.[1] ?? '';
      return all.includes(first) ? [first, ...all.filter(name => name !== first)] : all;
    },
    async print({ printer, title, pdf, paper }) {
      const options = [`media=${mediaOf(paper)}`, 'print-scaling=none'].flatMap(option => ['-o', option]);
      const done = await run(join(tools, 'lp'), ['-d', printer, '-t', title, ...options], pdf);
      if (done === null) return '';
      return done.code === 0 ? null : done.complaint;
    },
  };
}

/** Papers by their standard names, upright, in millimetres: printers know these without being told a size. */
const MEDIA = [
  ['iso_a3_297x420mm', 297, 420],
  ['iso_a4_210x297mm', 210, 297],
  ['iso_a5_148x210mm', 148, 210],
  ['na_letter_8.5x11in', 215.9, 279.4],
  ['na_legal_8.5x14in', 215.9, 355.6],
  ['na_executive_7.25x10.5in', 184.15, 266.7],
  ['na_ledger_11x17in', 279.4, 431.8],
  ['jis_b4_257x364mm', 257, 364],
  ['jis_b5_182x257mm', 182, 257],
  ['na_number-10_4.125x9.5in', 104.775, 241.3],
  ['iso_dl_110x220mm', 110, 220],
  ['iso_c5_162x229mm', 162, 229],
] as const;

/** A page on its side lies on upright paper: the system turns it. */
export function mediaOf(paper: readonly [number, number]): string {
  const [across, down] = paper.map(points => (points * 25.4) / 72).sort((a, b) => a - b) as [number, number];
  const known = MEDIA.find(([, width, height]) => Math.abs(width - across) < 1 && Math.abs(height - down) < 1);
  return known?.[0] ?? `Custom.${Math.round(across)}x${Math.round(down)}mm`;
}

type Ran = { readonly code: number | null; readonly said: string; readonly complaint: string };

/** Null when there is no such program. */
function run(program: string, args: readonly string[], input?: Uint8Array): Promise<Ran | null> {
  return new Promise(resolve => {
    // In the language of the programs: what they say is looked through.
    const child = spawn(program, args, { env: { ...process.env, LC_ALL: 'C' } });
    const heard = { said: '', complaint: '' };
    child.stdout.setEncoding('utf8').on('data', (text: string) => (heard.said += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => (heard.complaint += text));
    child.once('error', () => resolve(null));
    child.once('close', code => resolve({ code, said: heard.said, complaint: heard.complaint.trim() }));
    // One that ends before it has read everything says why by itself.
    child.stdin.on('error', () => {}).end(input);
  });
}
