/** New versions: what the page says when one is found, fetched or just installed, and the switch that installs on close. */
import { answers, qor } from './bridge.ts';
import { $ } from './elements.ts';
import { tell } from './followers.ts';
import { note } from './note.ts';
import type { Feature } from './types.ts';

/** Draws the updates' lines of the About window again; `why` then takes the place of its sentence. */
export async function redrawUpdate(why?: string | null): Promise<void> {
  if (!answers('about')) return;
  const { updates } = await qor.about();
  tell('updatesKnown', updates);
  if (why) $('update-line').textContent = why;
}

async function updateReady(version: string): Promise<void> {
  if (!answers('about')) return;
  const { updates } = await qor.about();
  const how =
    updates && updates.onClose !== false ? 'It installs when you close Calvora.' : 'Install it from About this build.';
  note(`Version ${version} is ready. ${how}`);
  await redrawUpdate();
}

async function sayUpdated(): Promise<void> {
  if (!answers('about')) return;
  const { version, updates } = await qor.about();
  if (updates?.justUpdated) note(`Updated to version ${version}.`);
}

export const updatesFeature: Feature = {
  starts: () => {
    qor.onUpdateReady(version => void updateReady(version));
    qor.onUpdateFetched(() => void redrawUpdate());
    void sayUpdated();
  },
};
