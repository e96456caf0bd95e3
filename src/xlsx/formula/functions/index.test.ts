import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EXCEL_NAMES } from '../excelnames.ts';
import { NA } from '../values.ts';
import { FUNCTIONS, registryOf } from './index.ts';

test('every registered function is one of Excel’s, under its own name', () => {
  assert.deepEqual(
    [...FUNCTIONS.keys()].filter(name => !EXCEL_NAMES.has(name) && name !== 'ANCHORARRAY'),
    [],
  );
});

test('a name defined twice is a programmer’s error', () => {
  const family = (def: Parameters<Parameters<typeof registryOf>[0][number]>[0]) => def('SUM', 1, 1, () => NA);
  assert.throws(() => registryOf([family, family]), { message: 'functions: SUM is defined twice' });
});
