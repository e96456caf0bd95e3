import assert from 'node:assert/strict';
import { test } from 'node:test';
import { madeProject } from '../../../../test/macroproject.ts';
import { relsXml } from '../../../../test/package.ts';
import { type MadeRail, madeRail, said } from '../../../../test/rail.ts';
import { readProject } from '../../macro/project.ts';
import type { Rail } from '../index.ts';

const PART = 'xl/vbaProject.bin';

const withProject = (more: MadeRail['parts'] = {}): Rail =>
  madeRail(
    { One: { A1: 1 } },
    { parts: { [PART]: madeProject(), ...more }, relates: [['vbaProject', 'vbaProject.bin']] },
  );

function codeOf(rail: Rail, name: string): string | null {
  const project = readProject(rail.parts().get(PART)?.bytes() ?? rail.projectNow());
  assert.ok(project.ok);
  return project.modules.find(module => module.name === name)?.code ?? null;
}

const sub = (n: number): string => `Sub New1()\r\nx = ${n}\r\nEnd Sub`;

test('code put in stands on top of code put in before, and goes back in any order', () => {
  const rail = withProject();
  assert.equal(rail.parts().has(PART), false);
  const first = rail.changeCode({ name: 'Module3', code: sub(1) }, 'Recorded');
  const second = rail.changeCode({ name: 'Module3', code: sub(2) }, 'Changed');
  assert.equal(said(first) + said(second), 'donedone');
  assert.match(codeOf(rail, 'Module3') ?? '', /x = 2/);
  assert.ok(first.ok && first.entry && second.ok && second.entry);

  rail.undo(first.entry.id);
  assert.match(codeOf(rail, 'Module3') ?? '', /x = 2/);
  rail.undo(second.entry.id);
  assert.equal(codeOf(rail, 'Module3'), null);
  assert.equal(rail.parts().has(PART), false, 'without a change the project is the file’s own bytes');
});

test('code is not put where there is no project, where it is signed, or where it cannot be written', () => {
  const code = { name: 'Module3', code: sub(1) };
  assert.match(said(madeRail({ One: {} }).changeCode(code, '')), /^This workbook has no macros, so it has no code/);
  const signature = 'http://schemas.microsoft.com/office/2006/relationships/vbaProjectSignature';
  const signed = withProject({
    'xl/_rels/vbaProject.bin.rels': relsXml([['rId1', signature, 'vbaProjectSignature.bin']]),
  });
  assert.match(said(signed.changeCode(code, '')), /^Its macros are signed/);
  const rail = withProject();
  assert.match(said(rail.changeCode({ name: 'Module3', code: 'Sub A()\r\nx = "Ж"\r\nEnd Sub' }, '')), /code page/);
  assert.equal(rail.list().length, 0);
});
