// Checks a package's setup record for gaps. The messages are written for the agent that built it.
import { listPlaceholderKeys } from './placeholders.ts';
import type { KivoAppSetup } from './setup.ts';
import { validateSlotMarkers } from './slots.ts';

const seeStep = (step: number) =>
  `See ARCHITECTURE.md Step ${step} in Setup v2 Creation Checklist.`;

export function validatePackageSetup(setup: KivoAppSetup, html = ''): string[] {
  const { app_mode, share_profile, install_contract: contract } = setup;
  if (!app_mode && !share_profile && !contract) {
    return [
      '[SETUP_V2_REQUIRED] This package uses Setup v1 format which is no longer accepted. You MUST use Setup v2. Read the kivostrell.setup_v2 core memory instruction and ARCHITECTURE.md "Setup v2 Creation Checklist" section. Required fields: app_mode, share_profile, config_fields, install_contract.',
    ];
  }
  const messages: string[] = [];
  if (!share_profile) {
    messages.push(
      `[MISSING_SHARE_PROFILE] share_profile is required for all apps. Fill: value_prop, prerequisites, ai_handoff_notes, estimated_setup_time. ${seeStep(4)}`,
    );
  }
  if (!app_mode) {
    messages.push(
      `[MISSING_APP_MODE] app_mode must be "ready" or "template". Choose "template" if HTML contains TODO/mock data/placeholder bridge calls. ${seeStep(1)}`,
    );
  }
  if (app_mode === 'template') messages.push(...checkTemplate(setup, html));
  if (app_mode === 'ready' && contract && contract.mode !== 'ready') {
    messages.push(
      `[MODE_MISMATCH] app_mode is "ready" but install_contract.mode is "${contract.mode}". These must match.`,
    );
  }
  for (const name of listPlaceholderKeys(html)) {
    if (setup.config_fields?.some(({ key }) => key === name)) continue;
    messages.push(
      `[UNMATCHED_PLACEHOLDER] Placeholder {{${name}}} in HTML has no matching config_field. Add a KivoConfigField with key="${name}" to setup.config_fields[].`,
    );
  }
  return messages;
}

function checkTemplate({ ai_tasks = [], install_contract }: KivoAppSetup, html: string): string[] {
  const messages: string[] = [];
  const slotIds = install_contract?.slots?.map(({ id }) => id) ?? [];
  if (ai_tasks.length === 0) {
    messages.push(
      `[MISSING_AI_TASKS] Template mode requires at least one ai_task. Each task needs: id, type, required, title, instruction. ${seeStep(3)}`,
    );
  }
  if (slotIds.length === 0) {
    messages.push(
      `[MISSING_SLOTS] Template mode requires install_contract.slots[]. Declare one KivoSlotMarker for each <!-- @slot:start:id --> in your HTML. ${seeStep(5)}`,
    );
  } else {
    if (html) messages.push(...validateSlotMarkers(html, slotIds).errors);
    if (!install_contract?.immutable_segments?.length) {
      messages.push(
        `[MISSING_IMMUTABLE_SEGMENTS] Template mode requires immutable_segments. Call generateImmutableSegments(html, slots) to produce them. ${seeStep(5)}`,
      );
    }
  }
  for (const { id, html_marker } of ai_tasks) {
    if (!html_marker || slotIds.includes(html_marker)) continue;
    messages.push(
      `[UNDECLARED_SLOT] ai_task "${id}" references slot "${html_marker}" which is not in install_contract.slots[]. Add it or remove the html_marker.`,
    );
  }
  return messages;
}
