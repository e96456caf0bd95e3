/** The calculator held to real workbooks as a whole: what a change comes to, against slow and obvious ways to know it. */
import assert from 'node:assert/strict';
import { calculatorOptions } from '../../../test/calculator.ts';
import { spreadTest } from '../../../test/shared.ts';
import type { CalcModel, PlainValue, SheetKey } from '../formula/types.ts';
import { BLANK, isBlank } from '../formula/values.ts';
import { holds } from '../read/areas.ts';
import { MAX_COL, MAX_ROW } from '../read/view.ts';
import { openWorkbook } from '../read/workbook.ts';
import { arrayKind, questionsOf } from './arrayrule.ts';
import { compute, namesReached, structuralProblem } from './check.ts';
import { functionsOf, isFileDynamic, treeOf } from './formulas.ts';
import { buildCalc, type Calculator, stateOver } from './index.ts';
import { fileFormulas } from './readers.ts';
import { refusalOf } from './state.ts';
import { sameValue, show } from './stored.ts';
import type { CalcFormula, CalcState, FilledCells, SheetCell, ValueInput } from './types.ts';

const WHOLE = { top: 1, left: 1, bottom: MAX_ROW, right: MAX_COL };

/** Workbooks of more formulas are left to `npm run corpus`: they take longer than all the others. */
const MOST = 20_000;

/** A few cells of every sheet that hold a value of their own and are read by a formula. */
function inputs(calc: Calculator, sheets: number, few: number): readonly ValueInput[] {
  const chosen: ValueInput[] = [];
  for (let sheet = 0; sheet < sheets; sheet++) {
    const scanned = calc.sheetOf(sheet);
    if (scanned === null) continue;
    // A cell inside the area of a formula that fills several holds part of that formula's answer,
    // so it is no input. Shared formulas need no block here: formulaAt below rules out their cells
    // one by one.
    const blocks = scanned.formulas
      .values()
      .flatMap(each => (each.t !== 'shared' && each.area !== null ? [each.area] : []));
    const cells: ValueInput[] = [];
    scanned.values.each(WHOLE, (row, col, value) => {
      if (typeof value === 'object' || blocks.some(block => holds(block, row, col))) return;
      if (calc.formulaAt(sheet, row, col) === null && calc.readersOf(sheet, row, col).length > 0) {
        cells.push({ sheet, row, col, value });
      }
    });
    // Picks are spread over the sheet in the order the cells were met: with few 2 and 7 cells,
    // those at 0 and 3. A sheet with a single such cell gives just that one.
    for (let i = 0; i < few && i < cells.length; i++) chosen.push(cells[Math.floor((i * cells.length) / few)]!);
  }
  return chosen;
}

spreadTest('typing what a cell already holds changes nothing anywhere', files => {
  let asked = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const calc = buildCalc(book, calculatorOptions(book));
    // A sheet that could not be scanned counts as no formulas.
    if (book.sheets.reduce((sum, { index }) => sum + (calc.sheetOf(index)?.formulas.size ?? 0), 0) > MOST) continue;
    // Any change brings what TODAY answers up to today.
    const today = calc.recalculate([], [], null, { forToday: true });
    // Cells that move merely because the day has moved on are set aside, or each later comparison
    // would blame the typed input for them. If this recalculation is refused, nothing is set
    // aside.
    const outdated = new Set(today.ok ? [...today.results].map(({ sheet, ref }) => `${sheet}!${ref}`) : []);
    for (const input of inputs(calc, book.sheets.length, 2).slice(0, 8)) {
      const answer = calc.recalculate([input]);
      if (!answer.ok) continue;
      // Refused changes are not counted, so the total below speaks of real answers alone.
      asked++;
      // A spill's other cells are always answered.
      const changed = [...answer.results].find(
        ({ sheet, ref, filled }) => !(filled && asFiled(calc, sheet, filled)) && !outdated.has(`${sheet}!${ref}`),
      );
      assert.equal(changed, undefined, `${file.name} ${input.sheet}:${input.row}:${input.col}`);
    }
  }
  // Keeps the test from passing by skipping: of 10 workbooks at least 18 typed cells must have
  // been answered, and workbooks left out above still count among the 10.
  assert.ok(asked > files.length * 1.7, `${asked} cells of ${files.length} workbooks`);
});

/**
 * Whether a spill comes to what the sheet already stores. Values lie row by row: for B2:C3 the
 * width is 2, so the value at 3 belongs to row 2 + 1 and column 2 + 1, which is C3. A cell with
 * nothing stored must match BLANK.
 */
const asFiled = (calc: Calculator, sheet: SheetKey, { area, values }: FilledCells): boolean => {
  const width = area.right - area.left + 1;
  const filed = calc.sheetOf(sheet)?.values;
  return values.every((value, at) =>
    sameValue(value, filed?.at(area.top + Math.floor(at / width), area.left + (at % width)) ?? BLANK),
  );
};

spreadTest('formulas are kept as arrays, were they typed here, as Excel keeps them in the file', files => {
  let arrays = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    const options = book.ok ? calculatorOptions(book) : null;
    // Without a dynamic array it is not known that Excel would have made one.
    if (!book.ok || options === null || (options.dynamicCm ?? null) === null) continue;
    const state = stateOver(book, options);
    // Looked up below by the number of the formula's sheet, so the order of book.sheets has to
    // agree with that number.
    const questions = book.sheets.map(({ index }) => questionsOf(state, index));
    for (const formula of fileFormulas(state)) {
      const dynamic = isFileDynamic(state, formula);
      const parsed = treeOf(formula);
      // An array that is not dynamic was entered as one on purpose, so its text cannot tell
      // whether typing it would make an array.
      if (!parsed.ok || formula.t === 'dataTable' || (formula.t === 'array' && !dynamic)) continue;
      const kept = arrayKind(parsed.ast, questions[Number(formula.sheet)]) !== null;
      // Excused in one direction only: a formula that the file keeps as dynamic may be missed for
      // its names or unsupported functions, but a plain formula taken for an array still fails.
      if (dynamic && !kept && !ownWords(state, formula)) continue;
      if (dynamic) arrays++;
      assert.equal(kept, dynamic, `${file.name} ${formula.key} =${(formula.master ?? formula).text}`);
    }
  }
  assert.ok(arrays > files.length, `${arrays} arrays of ${files.length} workbooks`);
});

/** Calls nothing that is not worked out here, and no name: that may have stood for many cells when it was typed. */
const ownWords = (state: CalcState, formula: CalcFormula): boolean =>
  namesReached(state, formula).size === 0 &&
  [...functionsOf(formula)].every(name => state.functions.has(name) && !state.functions.get(name)?.unsupported);

/** A model that works every formula out anew whenever its cell is read, with one cell holding another value. */
function worksOutAll(state: CalcState, changed: SheetCell & { readonly value: PlainValue }): CalcModel {
  const { model } = state;
  // The functions are taken out before the model is overwritten at the end; read from the model
  // later, cell and each would call themselves.
  const plain = { cell: model.cell, each: model.each };
  // Each formula's answer is kept after its first read, as the changed value stays the same for
  // the life of this model. An entry is set only once the work is done, so the map does not stop a
  // loop of formulas.
  const known = new Map<CalcFormula, PlainValue>();
  const cell: CalcModel['cell'] = (sheet, row, col) => {
    // Comes before the look for a formula, so that the typed value wins over whatever the workbook
    // has in that cell.
    if (sheet === changed.sheet && row === changed.row && col === changed.col) return changed.value;
    const formula = state.scans.get(sheet)?.formulas.at(row, col);
    if (formula === undefined) return plain.cell(sheet, row, col);
    let value = known.get(formula);
    if (value === undefined) {
      // A formula with a structural problem is not worked out; its stored value stands in, and its
      // readers go on from that.
      value = structuralProblem(state, formula) === null ? worked(formula) : plain.cell(sheet, row, col);
      known.set(formula, value);
    }
    return value;
  };
  const worked = (formula: CalcFormula): PlainValue => {
    try {
      return compute(state, formula).value;
    } catch (error) {
      // Only a refusal falls back to the stored value. Any other error is a failure of the
      // calculator and has to reach the test.
      if (refusalOf(error) === null) throw error;
      return plain.cell(formula.sheet, formula.row, formula.col);
    }
  };
  // Ranges must go through cell as well, or a formula such as a sum would add up stored values
  // instead of those worked out anew.
  const each: CalcModel['each'] = (sheet, area, visit) =>
    plain.each(sheet, area, (row, col) => {
      const value = cell(sheet, row, col);
      return isBlank(value) ? null : visit(row, col, value);
    });
  // Changes the state's own model in place, so that compute, which is given the state, reads
  // through cell and works out what a formula needs on the way. The state is of no use for
  // ordinary answers afterwards.
  return Object.assign(model, { cell, each, stamp: undefined });
}

spreadTest('a change comes to what working every formula out anew comes to', files => {
  let compared = 0;
  for (const file of files) {
    const book = openWorkbook(file.read());
    if (!book.ok) continue;
    const options = calculatorOptions(book);
    const calc = buildCalc(book, options);
    const formulas = fileFormulas(stateOver(book, options));
    if (formulas.length > 3_000 || formulas.some(({ t }) => t === 'array' || t === 'dataTable')) continue;
    for (const input of inputs(calc, book.sheets.length, 2).slice(0, 3)) {
      if (typeof input.value !== 'number') continue;
      const typed = { ...input, value: input.value + 1 };
      const answer = calc.recalculate([typed]);
      if (!answer.ok) continue;
      // The keys are built to match formula.key, by which they are looked up below.
      const now = new Map([...answer.results].map(({ sheet, row, col, value }) => [`${sheet}:${row}:${col}`, value]));
      // Built afresh for each input, since worksOutAll overwrites the model and keeps answers that
      // hold for one typed value only.
      const slow = stateOver(book, options);
      // The list itself is dropped. worksOutAll finds formulas through state.scans, and cells of a
      // sheet absent there would be answered by the plain model.
      fileFormulas(slow);
      const model = worksOutAll(slow, typed);
      for (const formula of formulas) {
        const { sheet, row, col, key } = formula;
        if (calc.selfCheck(calc.formulaAt(sheet, row, col)!) !== null) continue;
        // A formula missing from the results was not changed, so its stored value is the quick
        // answer; where nothing is stored, 0 is compared.
        const quickly = now.get(key) ?? calc.sheetOf(sheet)!.values.at(row, col) ?? 0;
        const slowly = model.cell(sheet, row, col);
        compared++;
        assert.ok(
          sameValue(quickly, slowly),
          `${file.name} ${key} =${(formula.master ?? formula).text}: ${show(quickly)}, worked out anew ${show(slowly)}`,
        );
      }
    }
  }
  // A formula counts once for each input tried, so 100 formulas and 3 inputs can add up to 300.
  assert.ok(compared > files.length * 56, `${compared} formulas of ${files.length} workbooks`);
});
