/** The program's entry: the main window with the start screen in it. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { answersOf } from '../bridge/handlers.ts';
import { preloadText } from '../bridge/preload.ts';
import { findPlaces } from '../desktop/places.ts';
import { createWindow, TITLE } from './window.ts';

const BRIDGE = join(import.meta.dirname, '..', '..', 'build', 'bridge.js');

const { data, temporary } = findPlaces(TITLE);
const { standing, answer } = answersOf({});

try {
  const window = await createWindow({
    stateDir: data,
    profile: join(data ?? temporary, 'window'),
    preload: preloadText(readFileSync(BRIDGE, 'utf8'), 'qor', standing),
    onRequest: answer,
  });
  await window.load('index.html');
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
