/**
 * The check of inserted and deleted rows and columns: every part as it was opened against the part as all the standing
 * changes together leave it. How it looked in between counts for nothing.
 *
 * Every part that a change can reach is looked at whether or not it changed, since one in which something should have
 * moved and did not is as wrong as one changed wrongly. What none can reach must be the same text.
 */
import { attr, findTags } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';
import { entryName, relsFor, resolveTarget } from '../read/workbook.ts';
import {
  chainProblems,
  columnPlaces,
  commentPlaces,
  cornerPlaces,
  linkPlaces,
  linkProblems,
  listPlaces,
  notePlaces,
  tablePlaces,
} from './shiftedparts.ts';
import { type NamedSheet, shiftedSheetProblems } from './shiftedsheet.ts';
import { formulaPlaces } from './shiftformula.ts';
import { linesWords, type Moves, movesOf } from './shiftmoves.ts';
import { differences, gone, type Place, refPlaces } from './shiftread.ts';
import { CHART_FORMULAS, CHART_TYPE, DRAWING_TYPES, endOf, PIVOT_CACHE_TYPE, TABLE_TYPE, TYPES } from './text.ts';
import type { LinesCheck, ReadBack } from './types.ts';

/** A part of a changed sheet's own: what kind of relationship names it, and the sheet. */
type Owned = { readonly type: string; readonly sheet: string };

export const linesProblems = (check: LinesCheck): string[] => new BookLines(check).problems();

class BookLines {
  readonly #check: LinesCheck;
  readonly #moves: Moves;
  readonly #owned = new Map<string, Owned>();
  /** The relationships of the changed sheets, to their sheets. */
  readonly #rels = new Map<string, string>();
  readonly #sheets: ReadonlyMap<string, NamedSheet>;
  readonly #chain: string | null;

  constructor(check: LinesCheck) {
    const { book, steps, added } = check;
    this.#check = check;
    this.#moves = movesOf(steps);
    for (const { target } of steps) {
      this.#rels.set(relsFor(target.part), target.part);
      for (const { type, to } of this.#relations(target.part)) {
        if (to !== null) this.#owned.set(to, { type, sheet: target.part });
      }
    }
    const opened = book.sheets.flatMap(({ part, type, name }) =>
      part !== null && type === 'worksheet' ? [{ part, name }] : [],
    );
    this.#sheets = new Map([...opened, ...added].map(sheet => [sheet.part, sheet]));
    this.#chain = this.#relations(book.workbookPart).find(({ type, to }) => to !== null && isChain(type))?.to ?? null;
  }

  problems(): string[] {
    return this.#check.parts.flatMap(part => this.#problemsOf(part));
  }

  /** A part's relationships as opened: the type and, for one inside the package, the part it names. */
  #relations(source: string): readonly { readonly type: string; readonly to: string | null }[] {
    return findTags(this.#check.before(relsFor(source)) ?? '', 'Relationship').map(tag => ({
      type: attr(tag, 'Type') ?? '',
      to: attr(tag, 'TargetMode') === 'External' ? null : resolveTarget(source, attr(tag, 'Target') ?? ''),
    }));
  }

  #problemsOf(part: string): readonly string[] {
    const { before, after, untouched, typeOf, book } = this.#check;
    const type = typeOf(part);
    const sheet = this.#sheets.get(part);
    const owned = this.#owned.get(part);
    const reached =
      sheet !== undefined ||
      owned !== undefined ||
      [this.#chain, book.workbookPart].includes(part) ||
      type === CHART_TYPE ||
      DRAWING_TYPES.has(type) ||
      type === PIVOT_CACHE_TYPE ||
      type === TABLE_TYPE;
    if (!reached && untouched(part)) return [];
    const [was, now] = [before(part), after(part)];
    if (was === null) return now === null ? [] : [`${part} appeared, and a row or column change adds no part`];
    if (part === this.#chain) return chainProblems(part, was, now, this.#linesById());
    if (now === null) {
      return [`${part} went, and a row or column change takes away no part but an empty calculation chain`];
    }
    if (sheet !== undefined) return shiftedSheetProblems(sheet, was, now, this.#moves);
    const related = this.#rels.get(part);
    if (related !== undefined) return linkProblems(part, was, now, after(related) ?? '');
    const { places, changed } = this.#placesOf(part, was, type, owned);
    return [...new Set(differences(was, now, places, changed))];
  }

  /** Where a part that is no sheet may have changed, and what is said when it did elsewhere. */
  #placesOf(
    part: string,
    text: string,
    type: string | null,
    owned: Owned | undefined,
  ): { readonly places: readonly Place[]; readonly changed: string } {
    const { workbookPart } = this.#check.book;
    const formulas = (locals: readonly string[], name = part): readonly Place[] =>
      formulaPlaces(
        text,
        locals,
        this.#moves.readsOf(owned?.sheet ?? null),
        `${name}: a formula does not read what it did`,
      );
    const blocks = (locals: ReadonlySet<string>): readonly Place[] =>
      owned === undefined
        ? []
        : refPlaces(text, locals, this.#moves.linesOf(owned.sheet), `${part} is not where the change puts it`);

    if (part === workbookPart) {
      const name = 'The defined names';
      return {
        places: formulas(['definedName'], name),
        changed: `${name} changed in more than where its formulas read`,
      };
    }
    if (type === CHART_TYPE) {
      return { places: formulas(CHART_FORMULAS), changed: `${part} changed in more than where its formulas read` };
    }
    if (type === TABLE_TYPE) {
      const more = owned === undefined ? 'where its formulas read' : 'where it is';
      const lines = owned === undefined ? null : this.#moves.linesOf(owned.sheet);
      const columns = columnPlaces(
        text,
        lines,
        this.#moves.readsOf(owned?.sheet ?? null),
        `${part}: a formula does not read what it did`,
      );
      return {
        places: [
          ...(lines === null ? [] : tablePlaces(part, text, lines)),
          ...columns,
          ...formulas(['totalsRowFormula']),
        ],
        changed: `${part} changed in more than ${more}`,
      };
    }
    if (type === PIVOT_CACHE_TYPE) {
      return {
        places: listPlaces(part, text, this.#moves.readsOf(null)),
        changed: `${part} changed in more than the list that it is made of`,
      };
    }
    if (owned?.type.endsWith('/pivotTable')) {
      return { places: blocks(new Set(['location'])), changed: `${part} changed in more than where it is` };
    }
    if (owned && /\/(?:comments|threadedComment)$/.test(owned.type)) {
      const places = commentPlaces(part, text, this.#moves.linesOf(owned.sheet));
      return { places, changed: `${part} changed in more than where it is` };
    }
    if (owned?.type.endsWith('/vmlDrawing')) {
      return {
        places: notePlaces(part, text, this.#moves.linesOf(owned.sheet)),
        changed: `${part}: a note changed in more than where it is`,
      };
    }
    if (owned?.type.endsWith('/drawing') || DRAWING_TYPES.has(type)) {
      const corners = owned ? cornerPlaces(part, text, this.#moves.linesOf(owned.sheet)) : [];
      return {
        places: [...corners, ...linkPlaces(part, text, this.#moves.readsOf(owned?.sheet ?? null))],
        changed: `${part} changed in more than where its pictures and shapes are`,
      };
    }
    return { places: this.#chainGone(part, text), changed: this.#unreached(part) };
  }

  #unreached(part: string): string {
    const { steps } = this.#check;
    const names = [...new Set(steps.map(({ target }) => target.name))].join(', ');
    return `${part} changed, and a change to ${names}'s ${linesWords(steps)} does not reach it`;
  }

  /** Where the calculation chain was named, once it has gone. */
  #chainGone(part: string, text: string): readonly Place[] {
    const chain = this.#chain;
    if (chain === null || this.#check.before(chain) === null || this.#check.after(chain) !== null) return [];
    const names = (tag: TagRecord): boolean =>
      tag.local === 'Override' ? entryName(attr(tag, 'PartName')) === chain : isChain(attr(tag, 'Type') ?? '');
    const local = part === TYPES ? 'Override' : part === relsFor(this.#check.book.workbookPart) ? 'Relationship' : null;
    const tags = local === null ? [] : findTags(text, local).filter(names);
    return tags.map(tag => gone({ start: tag.start, end: endOf(text, tag) }));
  }

  #linesById() {
    return new Map(
      this.#check.steps.flatMap(({ target: { orig, sheetId, part } }) =>
        orig !== null && sheetId !== null ? [[sheetId, this.#moves.linesOf(part)] as const] : [],
      ),
    );
  }
}

const isChain = (type: string): boolean => type.endsWith('/calcChain');

export const linesReadBack: ReadBack = { kinds: ['shift'], lines: linesProblems };
