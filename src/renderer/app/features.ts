/**
 * The modules the page is made of, each an object of what it adds: actions, followers, answers to the grid, keys. Where
 * several follow one moment, they follow it in this order.
 */
import { passwordsFeature } from '../windows/passwords.ts';
import { formatFeature } from './formatbar.ts';
import { galleryFeature } from './gallery.ts';
import { menusFeature } from './menus.ts';
import { outlineFeature } from './outline.ts';
import { regionsFeature } from './regions.ts';
import { ribbonFeature } from './ribbon.ts';
import { sheetsFeature } from './sheets.ts';
import { startFeature } from './start.ts';
import { toolsFeature } from './tools.ts';
import type { Feature } from './types.ts';
import { updatesFeature } from './updates.ts';

export const FEATURES: readonly Feature[] = [
  ribbonFeature,
  menusFeature,
  formatFeature,
  toolsFeature,
  startFeature,
  galleryFeature,
  passwordsFeature,
  outlineFeature,
  updatesFeature,
  sheetsFeature,
  regionsFeature,
];
