/** An open workbook with macros, for tests: their code is given as the lines of one module or of several. */
import type { TestContext } from 'node:test';
import type { Session } from '../src/main/session/index.ts';
import type { MadeSheet } from './book.ts';
import { type MadeModule, type MadeProject, madeProject } from './macroproject.ts';
import { bytesOf, type MadeSession, madeSession } from './session.ts';

const MAIN = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';

export const moduleOf = (code: string, name = 'Module1', kind: MadeModule['kind'] = 'standard'): MadeModule => ({
  ...{ name, kind },
  source: `${code.trim().replace(/\r?\n/g, '\r\n')}\r\n`,
});

type Sheets = { readonly [name: string]: MadeSheet | string };
export type MadeMacros = MadeSession & { readonly project?: Omit<MadeProject, 'modules'> };

const parts = (modules: readonly MadeModule[], { project, ...more }: MadeMacros): MadeSession => ({
  ...more,
  parts: { 'xl/vbaProject.bin': madeProject({ ...project, modules }), ...more.parts },
  relates: [
    ['http://schemas.microsoft.com/office/2006/relationships/vbaProject', 'vbaProject.bin'],
    ...(more.relates ?? []),
  ],
  type: MAIN,
});

export const macroBook = (modules: readonly MadeModule[], sheets: Sheets, made: MadeMacros = {}): Uint8Array =>
  bytesOf(sheets, parts(modules, made));

export const macroSession = (
  test: TestContext,
  code: string | readonly MadeModule[],
  sheets: Sheets = { Sheet1: {} },
  made: MadeMacros = {},
): Session => madeSession(test, sheets, parts(typeof code === 'string' ? [moduleOf(code)] : code, made));
