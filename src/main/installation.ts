/**
 * How this copy of the program was built and put on the computer, and what it reaches the system by to change that. Checks
 * have another.
 */
import { join } from 'node:path';
import { openOutside, runOutside } from '../desktop/outside.ts';
import { programFacts } from '../desktop/places.ts';
import { askRegistry } from '../desktop/registry.ts';
import * as client from '../hearthkit/updates.ts';
import { UPDATE_HOST, UPDATE_PUBLIC_KEY } from './buildsettings.ts';
import type { UpdateClient } from './updater/policy.ts';

export type Installation = ReturnType<typeof thisInstallation>;

export const thisInstallation = () => ({
  /** False for a copy that runs from its sources. */
  installed: programFacts(join(import.meta.dirname, '..', '..')).installed,
  system: process.platform as NodeJS.Platform,
  /** The program checks itself: nothing is fetched or installed. */
  behind: false,
  publicKey: UPDATE_PUBLIC_KEY,
  host: UPDATE_HOST,
  client: client as UpdateClient,
  runOutside,
  openOutside,
  askRegistry,
});
