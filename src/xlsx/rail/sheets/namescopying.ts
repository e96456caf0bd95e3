/**
 * Names on a copied sheet: each that reads cells of the sheet has a twin that counts on the copy alone and names the copy's
 * cells, and so has each that counts on the sheet alone. A formula of the copy so reads the copy, as Excel has it.
 */
import { parseFormula } from '../../formula/references.ts';
import { placeOfKey } from '../../read/sheetplaces.ts';
import { PRINT_AREA, PRINT_TITLES } from '../../tools/printnames.ts';
import { mentions, sameName } from '../../write/sheetnames.ts';
import type { TableNames } from '../../write/tablenames.ts';
import { readsAsFile } from '../features/names.ts';
import { paperNow } from '../features/paper.ts';
import { SIFTED } from '../features/siftswritten.ts';
import { partOfSheet } from '../identity.ts';
import { nextId, put } from '../state.ts';
import type { SheetAddEntry, SheetKey } from '../types/entries.ts';
import type { NameNow } from '../types/questions.ts';
import type { RailState } from '../types/state.ts';

/** What of a sheet a name reads: its cells and nothing else, nothing of it, or more. */
type Reads = 'sheet' | 'nothing' | 'more';

/** The copied sheet as names know it: what formulas call it, and its tables by their names in capitals. */
type Copied = { readonly written: string; readonly tables: TableNames };

class NameReads {
  readonly #names: readonly NameNow[];
  readonly #scope: number;
  readonly #copied: Copied;
  readonly #known = new Map<NameNow, Reads>();

  constructor(names: readonly NameNow[], scope: number, copied: Copied) {
    this.#names = names;
    this.#scope = scope;
    this.#copied = copied;
  }

  of(name: NameNow): Reads {
    const known = this.#known.get(name);
    if (known !== undefined) return known;
    // One that leads back to itself reads nothing through that.
    this.#known.set(name, 'nothing');
    const reads = this.#read(name);
    this.#known.set(name, reads);
    return reads;
  }

  #read({ text, scope }: NameNow): Reads {
    const { written, tables } = this.#copied;
    const { bad, refs, prefixes, tables: structured, names } = parseFormula(text);
    if (bad) return mentions(text, written) ? 'more' : 'nothing';
    const own = (sheet: { readonly from: string } | null): boolean => sheet !== null && sameName(sheet.from, written);
    const runs = prefixes.some(({ sheet, external }) => !external && sheet?.to != null);
    const isTable = (name: string | null): boolean => name !== null && tables.has(name.toUpperCase());
    const reads = [
      ...refs.map(({ sheet, external }) => !external && own(sheet)),
      ...structured.map(({ table }) => isTable(table)),
      ...names.flatMap(({ name, sheet }) => (sheet === null && isTable(name) ? [true] : [])),
    ];
    const others = names.filter(({ name, sheet }) => !(sheet === null && isTable(name)));
    const through = others.some(({ name, sheet }) => {
      const meant = this.#meant(name, sheet === null ? scope : own(sheet) ? this.#scope : -1);
      return meant !== undefined && this.of(meant) !== 'nothing';
    });
    if (through || (runs && mentions(text, written))) return 'more';
    if (!reads.includes(true)) return 'nothing';
    return reads.includes(false) ? 'more' : 'sheet';
  }

  #meant(name: string, scope: number): NameNow | undefined {
    const same = this.#names.filter(one => sameName(one.name, name));
    return same.find(one => one.scope === scope) ?? same.find(one => one.scope < 0);
  }
}

type Twins = { readonly ok: true; readonly names: readonly NameNow[] } | { readonly ok: false; readonly name: string };

const PRINTED = { area: PRINT_AREA, titles: PRINT_TITLES };

/** The names that a copy of a sheet gets twins of, or the one for which that cannot be said. */
export function namesToCopy(rail: RailState, key: SheetKey, copied: Copied): Twins {
  const scope = placeOfKey(key, rail.book.sheets.length);
  const all = rail.ask.namesNow(rail);
  const reads = new NameReads(all, scope, copied);
  // What prints and what is sifted is copied otherwise, where it is read or set here; and some names belong to no formula.
  const part = partOfSheet(rail, key);
  const paper = part === null ? null : paperNow(rail, part);
  const printed = (['area', 'titles'] as const).flatMap(aspect =>
    paper?.readable || paper?.changed.has(aspect) ? PRINTED[aspect] : [],
  );
  const isApart = (one: NameNow): boolean =>
    [...printed, SIFTED].includes(one.name) || (one.scope < 0 && /^_xl/i.test(one.name));
  const own = all.filter(one => one.scope === scope && !isApart(one));
  const twins = [...own];
  for (const one of all) {
    if (one.scope >= 0 || isApart(one) || own.some(({ name }) => sameName(name, one.name))) continue;
    if (reads.of(one) !== 'nothing') twins.push(one);
  }
  const odd = twins.find(one => reads.of(one) === 'more');
  return odd ? { ok: false, name: odd.name } : { ok: true, names: twins };
}

/** Puts the twins on a copy, whose formulas so come to what they came to. */
export function copyNames(
  rail: RailState,
  names: readonly NameNow[],
  copy: SheetAddEntry,
  formulaOf: (text: string) => string,
): void {
  const scope = placeOfKey(copy.sheet, rail.book.sheets.length);
  // All are worked out before any is put in: each that stands has the others read anew.
  const twins = names.map(({ name, text, comment, hidden, key }) => {
    const now = { name, scope, text: formulaOf(text), comment };
    return { now, hidden, twin: readsAsFile(rail, key) ? 'same' : 'changed' } as const;
  });
  const whole = { sheet: null, part: null, was: null, group: copy.id } as const;
  for (const twin of twins) {
    const id = nextId(rail);
    put(rail, { ...whole, ...twin, id, kind: 'name', ref: twin.now.name, key: `nm:n:${id}` });
  }
}
