/**
 * Real workbooks with macros: each macro runs, or is refused by the line that a reader of its code would name; and each
 * project takes a recorded one, which does the same again once the workbook was saved and opened.
 */

import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { blockNamed, cellNamed } from '../../../../../test/places.ts';
import { sessionOver } from '../../../../../test/session.ts';
import { type CorpusFile, corpusTest, packageChecker } from '../../../../../test/shared.ts';
import { compoundOf, vbaStorage } from '../../../../xlsx/macro/project.ts';
import type { Session } from '../../index.ts';
import { projectIn } from './index.ts';

/**
 * The sheet, the selection and the active cell that each run starts from. Macros that write from
 * the chosen cell depend on it.
 */
const START = { sheet: 0, ref: 'A1', active: 'A1' };

/** The module, the line and what it uses; null for one that runs. */
const MACROS: { readonly [book: string]: { readonly [macro: string]: string | null } } = {
  '134.xlsm': {
    AjeitarColunas: 'Módulo1 17 .AutoFit',
    Autopreenchimento: 'Módulo1 7 .AutoFill',
    Cadastro_Final: 'Módulo3 7 .Range of a block of cells',
    Recomeçar_Nomes: null,
  },
  '152.xlsm': { Prepare: 'Module1 7 .PageSetup' },
  '183.xlsm': {
    AutoPreenchimento: 'Módulo1 66 .AutoFill',
    CadastrarProduto: 'Módulo1 126 .Cut',
    DimensionarColunas: 'Módulo1 57 .AutoFit',
    Macro1: null,
    Nomes2: 'Módulo1 78 .Name of a font',
    Preencher_nomes: 'Módulo1 19 .Size',
  },
  '219.xlsm': {
    Botón1_Haga_clic_en: 'Módulo1 6 MsgBox',
    Botón11_Haga_clic_en: 'Módulo1 58 MsgBox',
    Botón12_Haga_clic_en: 'Módulo2 7 MsgBox',
    Botón13_Haga_clic_en: 'Módulo2 16 MsgBox',
    Botón5_Haga_clic_en: 'Módulo1 15 InputBox',
    Botón8_Haga_clic_en: 'Módulo1 30 InputBox',
    Botón9_Haga_clic_en: 'Módulo1 44 MsgBox',
  },
  '225.xlsm': { Cal: 'Module1 4 .Show' },
  '269.xlsm': {
    'ThisWorkbook.CmToInchesConverter': 'ThisWorkbook 15 InputBox',
    'ThisWorkbook.InchesToCmConverter': 'ThisWorkbook 5 InputBox',
  },
  '301.xlsm': { まるまる表: 'Module1 17 .Clear' },
  '329.xlsm': {
    Casual: 'Module3 8 .Name of a font',
    Print_League: 'Module2 8 .PrintOut',
    Sort_League: 'Module1 9 .Sort',
  },
  '350.xlsm': { Formats_Sales_Report: 'Module1 14 .Insert', Relative_Macro: 'Module1 55 .Insert' },
};

/** What the two that run write, down from the cell chosen, and where they end. */
const NAMES = ['Paulo', 'Ana', 'Helena', 'Carlos', 'Gabriel', 'Letícia'];

/**
 * Refs must have a single capital letter for the column: H9 gives row 9 and 72 - 64 = column 8.
 */
const cellsOf = (session: Session, refs: readonly string[]): readonly unknown[] =>
  refs.map(ref => {
    const held = session.rail!.contentAt(0, Number(ref.slice(1)), ref.charCodeAt(0) - 64);
    // A cell whose content cannot be told gives its reason in place of a value, so a failed
    // comparison says why.
    return held.why === undefined ? held.shown.v : held.why;
  });

/** Opens a copy of each workbook with macros in a folder of its own. */
function eachProject(files: readonly CorpusFile[], work: (session: Session, name: string) => void): void {
  const folder = mkdtempSync(join(tmpdir(), 'calvora-macros-'));
  try {
    for (const file of files) {
      // Workbooks that `MACROS` does not list are passed over before they are read.
      if (MACROS[file.name] !== undefined) work(sessionOver(join(folder, file.name), file.read()), file.name);
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

corpusTest("real workbooks' macros run as written, or are refused by their own line", files => {
  eachProject(files, (session, name) => {
    const wanted = MACROS[name]!;
    const view = session.macros();
    assert.ok(view.ok && !view.locked, name);
    // The order counts too: the names in `MACROS` have to stand as `macros()` lists them.
    assert.deepEqual(
      view.macros.map(({ label }) => label),
      Object.keys(wanted),
      name,
    );
    for (const [label, line] of Object.entries(wanted)) {
      const answer = session.runMacro(label, START);
      // A macro listed with null must run, and one listed with a line must be refused; running
      // more than the table says fails as well.
      assert.equal(answer.ok, line === null, label);
      if (answer.ok || line === null) continue;
      const [module = '', at = '', ...uses] = line.split(' ');
      const named = [
        `Line ${at} of ${module} uses ${uses.join(' ')}, `,
        `Line ${at} of ${module} sets ${uses.join(' ')}, `,
      ];
      assert.ok(
        named.some(words => answer.why.startsWith(words)),
        answer.why,
      );
    }
    if (name === '134.xlsm') {
      const refs = ['A1', 'H9', 'H10', 'H11', 'H12', 'H13', 'H14'];
      assert.deepEqual(cellsOf(session, refs), ['João', ...NAMES]);
    }
    if (name === '183.xlsm') assert.deepEqual(cellsOf(session, ['H6']), ['Inserida pela macro']);
    // Undoing every change, those of the macros that ran included, must leave the rail with no
    // parts. A session whose rail was not made counts as none.
    for (const { id } of session.changes()) assert.ok(session.undo(id).ok);
    assert.equal(session.rail?.parts().size ?? 0, 0, name);
  });
});

/** Every stream of a project that a new module leaves alone, by its name. */
function streamsOf(session: Session): ReadonlyMap<string, string> {
  // `projectIn` answers with text when it has no bytes to give; that becomes null here and fails
  // the assertion below.
  const bytes = projectIn(session);
  const file = typeof bytes === 'string' ? null : compoundOf(bytes);
  const vba = file && vbaStorage(file);
  assert.ok(file && vba);
  // These streams are left out because a new module changes them. The pattern is held at both
  // ends, so a module whose name merely begins like one of them is still compared.
  const changed = /^(?:dir|_VBA_PROJECT|__SRP_[0-9]+|PROJECT|PROJECTwm)$/i;
  const streams = [file.root, vba].flatMap(storage => file.childrenOf(storage));
  return new Map(
    streams.flatMap(entry => {
      // As base64 the contents are plain strings, which `assert.equal` can compare. Entries
      // without data are dropped.
      const data = changed.test(entry.name) ? null : file.streamOf(entry);
      return data ? [[entry.name, Buffer.from(data).toString('base64')]] : [];
    }),
  );
}

const CELLS = ['X201', 'X202'];
/** Held to the published schemas in every run; the others with CALVORA_EVERY set. */
const CHECKED = new Set(['219.xlsm', '301.xlsm']);

corpusTest(
  'a macro recorded in a real workbook is saved with it, and does the same where it is opened again',
  files => {
    const checker = packageChecker();
    eachProject(files, (session, name) => {
      const begun = session.startRecording(0);
      // A project with forms is refused when recording starts, so nothing is left to stop, run or
      // save for this workbook.
      if (name === '225.xlsm') {
        assert.match(begun.ok ? '' : begun.why, /^Its macros have forms/);
        return;
      }
      assert.ok(begun.ok, name);
      // Taken before anything is recorded, so that the new module's own stream is missing from it.
      const before = streamsOf(session);
      // One text, one formula that reads it and one look: the macro has to bring back all three
      // kinds of change, and the formula must show 'noted!'.
      const answers = [
        session.type(0, cellNamed('X201'), 'noted'),
        session.type(0, cellNamed('X202'), '=X201&"!"'),
        session.format(0, blockNamed('X201:X202'), 'bold', true),
      ];
      for (const answer of answers) assert.ok(answer.ok, `${name}: ${answer.ok ? '' : answer.why}`);
      assert.ok(session.stopRecording().ok, name);
      const { name: macro } = begun.recording;
      // Run once in the session that recorded it, before saving, so a failure here lies in the
      // recorded code and not in how it was saved.
      assert.ok(session.runMacro(macro, START).ok, name);
      const saved = session.save();
      assert.equal(saved.saved, true, `${name}: ${saved.says}`);
      if (process.env['CALVORA_EVERY'] || CHECKED.has(name)) checker?.([session.path]);

      const again = sessionOver(session.path, readFileSync(session.path));
      const streams = streamsOf(again);
      // Each stream from before must come back byte for byte, and the count below allows exactly
      // one more, the recorded module.
      for (const [stream, data] of before) assert.equal(streams.get(stream), data, `${name} ${stream}`);
      assert.equal(streams.size, before.size + 1);
      // The saved cells already hold what the macro writes. They are emptied and seen to be empty
      // first, so that the values found afterwards can come from the run alone.
      assert.ok(again.clear(0, blockNamed('X201:X202')).ok);
      assert.deepEqual(cellsOf(again, CELLS), [null, null], name);
      assert.ok(again.runMacro(macro, START).ok, name);
      assert.deepEqual(cellsOf(again, CELLS), ['noted', 'noted!'], name);
    });
  },
);
