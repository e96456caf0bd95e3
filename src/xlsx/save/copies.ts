/**
 * What copied sheets have beside their cells, read back: each part is the one that it copies, under ids of its own, with its
 * sheet and tables named as the copy's; it relates to copies of what that relates to, and is declared as what it is.
 */
import { copiedParts, sheetInfo } from '../rail/identity.ts';
import { original, standing } from '../rail/state.ts';
import type { CopiedPart, SheetAddEntry } from '../rail/types/entries.ts';
import { declaring } from '../read/parts.ts';
import { attr, findTag, findTags } from '../read/tags.ts';
import { entryName, readRels } from '../read/workbook.ts';
import { renamedFormula } from './cells.ts';
import { marked, type TwinMarks } from './tablenames.ts';
import { CHART_TYPE, cutOut, formulaTexts, spanOf, TABLE_TYPE, TYPES } from './text.ts';
import type { BookCheck, ReadBack } from './types.ts';

const GUID = /\{[\dA-Fa-f]{8}(?:-[\dA-Fa-f]{4}){3}-[\dA-Fa-f]{12}\}/g;

/** Identifiers of people, and of what an extension of the format is. */
const STAYS = /(?:\suri|personId)="$/i;

/** A table's own names on a copied sheet and on its copy, each pair by one mark. */
export function twinMarks(check: BookCheck, beside: readonly CopiedPart[]): TwinMarks {
  const was = new Map<string, string>();
  const now = new Map<string, string>();
  for (const [at, { part, from, type }] of beside.entries()) {
    if (type !== TABLE_TYPE) continue;
    const tags = [check.opened.text(from), original(check.rail, part).text].map(text => findTag(text, 'table'));
    for (const name of ['name', 'displayName']) {
      for (const [side, tag] of [was, now].entries())
        tag.set((attr(tags[side]!, name) ?? '').toUpperCase(), `Twin_${at}`);
    }
  }
  return { was, now };
}

/** The formulas that a part of a kind holds. */
const FORMULAS = new Map([
  [CHART_TYPE, ['f', 'sqref']],
  [TABLE_TYPE, ['calculatedColumnFormula', 'totalsRowFormula']],
]);

type Bare = { readonly text: string; readonly formulas: readonly string[]; readonly ids: readonly string[] };

/** A part without all that a copy has of its own; its identifiers beside it, but for those of people. */
function bareOf(text: string, type: string | null): Bare {
  const formulas = formulaTexts(text, FORMULAS.get(type ?? '') ?? []);
  const table = type === TABLE_TYPE ? findTag(text, 'table') : null;
  const head = table === null ? '' : text.slice(table.start, table.end);
  const spans = formulas.map(spanOf);
  if (table !== null) spans.unshift([table.start, table.end]);
  const ids: string[] = [];
  const rest = (head.replace(/\s(?:id|name|displayName)\s*=\s*(?:"[^"]*"|'[^']*')/g, '') + cutOut(text, spans))
    // The end of a series' number is the chart's own.
    .replace(/(uniqueId\s+val="\{[\dA-Fa-f]{8})-[^}"]*/g, '$1')
    .replace(GUID, (id: string, at: number, whole: string) => {
      if (STAYS.test(whole.slice(Math.max(0, at - 20), at))) return id;
      ids.push(id.toUpperCase());
      return '{}';
    })
    .replace(/_x0000_s(\d+)/g, (_, id: string) => `_x0000_s+${Number(id) % 1024}`)
    .replace(/(<o:idmap\b[^>]*\bdata=")([^"]*)/g, (_, before: string, data: string) => {
      return before + data.replace(/\d+/g, '#');
    });
  return { text: rest, formulas: formulas.map(one => one.text), ids };
}

function partProblem(
  check: BookCheck,
  { part, from, type }: CopiedPart,
  sheets: ReadonlyMap<string, string>,
  twins: TwinMarks,
  ids: Map<string, string>,
): string | null {
  const [old, got] = [check.opened.text(from), original(check.rail, part).text].map(text =>
    // A copy is written in UTF-8, whatever its like is written in.
    bareOf(declaring(text), type),
  ) as [Bare, Bare];
  if (old.text !== got.text || old.ids.length !== got.ids.length) return `is not the copy of ${from}`;
  const renamed =
    old.formulas.length === got.formulas.length &&
    old.formulas.every((text, at) =>
      renamedFormula(marked(text, twins.was), marked(got.formulas[at]!, twins.now), sheets),
    );
  if (!renamed) return `reads otherwise than ${from}, with the sheet itself named as the copy`;
  for (const [at, id] of old.ids.entries()) {
    const own = got.ids[at]!;
    if (own === id || (ids.get(id) ?? own) !== own) return `has an id of ${from}, or calls one thing by two`;
    ids.set(id, own);
  }
  return null;
}

/** A copied part has its relationships as they were opened, each to a copy, or to a picture that both show. */
function relsProblem(check: BookCheck, { part, from }: CopiedPart, copies: ReadonlyMap<string, string>): string | null {
  const [source, own] = [from, part].map(name => name.replace(/_rels\/([^/]*)\.rels$/, '$1')) as [string, string];
  const [old, got] = [readRels(check.opened.book.pkg, source), readRels(check.before.book.pkg, own)];
  for (const [id, { type, target, external }] of got) {
    const was = old.get(id);
    const wanted = external ? was?.target : (copies.get(was?.target ?? '') ?? was?.target);
    const leads = was?.type === type && was.external === external && target === wanted;
    const shared = type.endsWith('/image') || external || target !== was?.target;
    if (!leads || !(shared || type.endsWith('/hyperlink'))) return `relates to what ${from} does not`;
  }
  const left = [...old].filter(([id, { type, target, external }]) => {
    // One that leads nowhere is no loss: were it named, the proof of the whole file would miss it.
    const isLost = !external && !check.opened.has(target);
    return !got.has(id) && !isLost && !/\/(?:hyperlink|printerSettings)$/.test(type);
  });
  return left.length === 0 ? null : `lacks a relationship that ${from} has`;
}

function copyProblems(check: BookCheck, { sheet, part, born, copyOf }: SheetAddEntry): string[] {
  const { opened, after, claims, before } = check;
  const beside = copyOf?.beside ?? [];
  const source = copyOf?.opened == null ? undefined : opened.book.sheets[copyOf.opened];
  if (beside.length === 0 || !source?.part) return [];
  const name = sheetInfo(check.rail, sheet)?.name ?? born;
  const copies = new Map([[source.part, part], ...beside.map(one => [one.from, one.part] as const)]);
  const sheets = new Map([[source.name.toUpperCase(), born]]);
  const twins = twinMarks(check, beside);
  const ids = new Map<string, string>();
  return beside.flatMap(one => {
    const problem = one.part.endsWith('.rels')
      ? relsProblem(check, one, copies)
      : partProblem(check, one, sheets, twins, ids);
    if (problem !== null) return [`${name}: ${one.part} ${problem}`];
    if (!after.has(one.part)) return claims.goes.has(one.part) ? [] : [`${name}: ${one.part} is not there`];
    return claims.changes.has(one.part) || after.text(one.part) === before.text(one.part)
      ? []
      : [`${name}: ${one.part} is not as the copy began, and nothing changed it`];
  });
}

/** What must be of one thing alone in the whole workbook. */
function sharedProblems({ after, rail }: BookCheck): string[] {
  const copied = copiedParts(rail);
  if (copied.length === 0) return [];
  const problems: string[] = [];
  const once = (what: string, said: readonly string[]): void => {
    if (new Set(said).size !== said.length) problems.push(`two ${what} of the workbook are one`);
  };
  const types = findTags(after.text(TYPES), 'Override').map(tag => [
    entryName(attr(tag, 'PartName')),
    attr(tag, 'ContentType'),
  ]);
  const tables = types.flatMap(([part, type]) =>
    type === TABLE_TYPE ? (findTag(after.text(part!), 'table') ?? []) : [],
  );
  once(
    "tables' ids",
    tables.map(tag => attr(tag, 'id') ?? ''),
  );
  once(
    "tables' names",
    tables.map(tag => (attr(tag, 'displayName') ?? '').toUpperCase()),
  );
  const boxes = after.names().filter(part => /\.vml$/i.test(part) && copied.some(one => one.part === part));
  for (const part of boxes) {
    const blocks = blocksOf(after.text(part));
    const others = after.names().filter(other => other !== part && /\.vml$/i.test(other));
    if (others.some(other => blocksOf(after.text(other)).some(block => blocks.includes(block)))) {
      problems.push(`${part} takes its shapes' numbers from another drawing's`);
    }
  }
  for (const { part, type } of copied) {
    if (type === null || !after.has(part)) continue;
    const own = types.filter(([name]) => name === part);
    if (own.length !== 1 || own[0]![1] !== type) problems.push(`${part} is there, and not declared as what it is`);
  }
  return problems;
}

const blocksOf = (text: string): readonly string[] =>
  /<o:idmap\b[^>]*\bdata="([^"]*)"/.exec(text)?.[1]?.match(/\d+/g) ?? [];

export const copiesReadBack: ReadBack = {
  kinds: [],
  claims: ({ rail }) => {
    const parts = copiedParts(rail).map(({ part }) => part);
    return parts.length === 0 ? null : { words: 'copied parts', makes: parts, declares: parts };
  },
  parts: check => [
    ...standing(check.rail, 'sheet-add').flatMap(entry => copyProblems(check, entry)),
    ...sharedProblems(check),
  ],
};
