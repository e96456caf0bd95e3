/**
 * Makes the templates in `build/templates`: every kind of `kinds` in every design, and the catalogue that the gallery shows.
 *
 *   node scripts/run.js scripts/templates/index.ts
 */
import { mkdirSync, readdirSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { cellRef } from '../../src/xlsx/read/view.ts';
import { agree, answers, contents, kept } from './answers.ts';
import { CATEGORIES, LISTED } from './catalogue.ts';
import { TEMPLATES } from './current.ts';
import { DESIGNS } from './designs.ts';
import { laidOut } from './shapes.ts';
import type { Kind, Laid } from './types.ts';
import { workbook } from './workbook.ts';

const KINDS = join(import.meta.dirname, 'kinds');

export type Written = { readonly id: string; readonly title: string; readonly kind: Kind };

/** The kinds that are written, in the catalogue's order: each file of the folder is one, by its name. */
export async function kinds(only: readonly string[] = []): Promise<readonly Written[]> {
  const files = new Set(readdirSync(KINDS).map(file => basename(file, '.ts')));
  const strange = [...files, ...only].find(id => !LISTED.some(listed => listed.id === id));
  if (strange !== undefined) throw new Error(`templates: the catalogue knows no kind ${strange}`);
  const wanted = LISTED.filter(({ id }) => files.has(id) && (only.length === 0 || only.includes(id)));
  return Promise.all(
    wanted.map(async ({ id, name, shape }) => {
      const { kind } = (await import(`./kinds/${id}.ts`)) as { readonly kind: Kind };
      if (kind.shape !== shape) throw new Error(`templates: ${id} is a ${kind.shape}, and a ${shape} in the catalogue`);
      return { id, title: name, kind };
    }),
  );
}

/** Holds what the example comes to against the results worked out by hand. */
export function proveResults(id: string, kind: Kind, laid: Laid): void {
  const found = answers(laid, kind, 'example');
  for (const [name, result] of Object.entries(kind.results)) {
    const place = laid.named.get(name);
    if (place === undefined) throw new Error(`templates: ${id} has no cell named ${name}`);
    const format = laid.cells.find(({ row, col }) => row === place.row && col === place.col)?.format ?? 'text';
    const [answer, wanted] = [found.get(cellRef(place.row, place.col)), kept(result, format)];
    if (!agree(answer, wanted)) {
      throw new Error(`templates: ${id}: ${name} is ${result} by hand, and ${JSON.stringify(answer)} on the sheet`);
    }
  }
}

/** Every workbook of a kind, by the name of its file. */
export function workbooks({ id, title, kind }: Written): ReadonlyMap<string, Uint8Array> {
  const laid = laidOut(title, kind);
  proveResults(id, kind, laid);
  const held = contents(laid, kind, 'handed out');
  return new Map(DESIGNS.map(design => [`${id}--${design.id}.xlsx`, workbook(laid, held, design)]));
}

export function catalogue(written: readonly Written[]): string {
  const shown = new Map(written.map(({ id, kind }) => [id, kind]));
  return JSON.stringify({
    designs: DESIGNS.map(({ looks: _, ...design }) => design),
    categories: CATEGORIES,
    kinds: LISTED.flatMap(listed => {
      const kind = shown.get(listed.id);
      return kind === undefined ? [] : [{ ...listed, what: kind.what, sheets: [kind.sheet] }];
    }),
  });
}

/**
 * Makes all of them anew. Made aside and put in place file by file, the catalogue last: a program that runs meanwhile, or
 * another that makes them too, finds whole ones.
 */
export async function makeTemplates(folder: string = TEMPLATES): Promise<void> {
  const started = new Date();
  const written = await kinds();
  const making = `${folder}-${process.pid}`;
  mkdirSync(making, { recursive: true });
  mkdirSync(folder, { recursive: true });
  const made = new Set<string>();
  const put = (name: string, content: string | Uint8Array): void => {
    writeFileSync(join(making, name), content);
    renameSync(join(making, name), join(folder, name));
    made.add(name);
  };
  for (const kind of written) for (const [name, bytes] of workbooks(kind)) put(name, bytes);
  put('catalogue.json', catalogue(written));
  // A source that changed while this ran is newer, and has them made again.
  utimesSync(join(folder, 'catalogue.json'), started, started);
  for (const name of readdirSync(folder)) if (!made.has(name)) rmSync(join(folder, name), { force: true });
  rmSync(making, { recursive: true, force: true });
}

if (import.meta.main) await makeTemplates();
