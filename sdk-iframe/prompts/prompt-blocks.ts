// The fixed texts of the create-app standard.
import { readFileSync } from 'node:fs';
import { renderJourneyGuide } from '../../contracts/guides/journey-guide.ts';

export const CREATE_APP_STANDARD_VERSION = 'create-app-standard.v3';

const CREATE_APP_COMPLETION_GATES = Object.entries({
  workspace_prepared:
    'The current directory is bound by .kivostrell-workspace.json; prepare is not run again for the same workspace.',
  root_files_authored: 'The prepared root files are edited in place; no nested app folder exists.',
  deliver_success: "The host's kivoapp deliver succeeds for the create or update.",
  runtime_probe_passed:
    'The pre-install runtime probe and the post-install host-ready checks pass where the host supports them.',
  installed_ready: "The app is installed or updated, and ready in the host's app list.",
  runtime_evidence_passed:
    'Final runtime evidence shows no visual, console, bridge, sandbox or pending-state blockers.',
  interactive_self_test_passed:
    'At least one user journey is exercised with real type, click, scroll and assert evidence, not DOM inspection alone.',
  visual_quality_passed:
    'Primary controls and text are readable, clickable, unoccluded and free of obvious overflow or contrast defects.',
  responsive_passed:
    'Desktop and mobile viewports keep the primary flow visible, scrollable and usable; media apps also cover landscape.',
  persistence_plan_checked:
    'Runtime and business data have an app-scoped persistence plan, or a valid reason for being stateless is recorded.',
  capability_plan_checked:
    'The CapabilityPlan matches the delivered manifest, its dependencies, its binaries and the runtime evidence.',
}).map(([id, description]) => ({ id, description }));

const formatCompletionGates = (): string =>
  CREATE_APP_COMPLETION_GATES.map(
    ({ id, description }, index) => `${index + 1}. ${id}: ${description}`,
  ).join('\n');

/** `language` is the user's, in English. */
export const cardProtocolBlock = (
  language: string,
) => `USER-FACING TRANSCRIPT PROTOCOL (SDK iframe app builder) - HARD CONTRACT

1. Before each meaningful phase, write a short text for the user, in plain sentences without Markdown. Use the language of the user's own request, or ${language} if that is unclear. Your tool rows are the evidence of work.
2. Your first output, before any tool call, is one short plain sentence in that language that restates the user's intent and begins with neither “I'll” nor “Let me”.
3. Use card:ask only for a blocking user choice, and card:done only when host or runtime evidence says that delivery has succeeded. Otherwise stop after the final file edit and let the host deliver.
4. Do not emit the legacy progress cards card:kickoff, card:working, card:progress.notify, card:chat.message or card:error.friendly.
5. The allowed cards are card:ask, card:credential, card:done, card:resume and card:pending. A card is a fenced code block with that name as its language and one JSON object as its body.
6. Never show the user these words: "Freeze", "Dry-run", "Repair", "Verify", "Probe", "CLI", "scaffold", "app-id", "脚手架", "处理中", "运行中", "执行中", "waiting", "核对", "规范", "交付", "我会先", "准备", "接下来检查".`;

export const EDIT_PATCH_CONTRACT_BLOCK = `EDIT APP PATCH CONTRACT:
- Editing an installed app is a fast execution path, not the plan-approval mode of AuthoringPlan.
- First preserve the app's intent, data, manifest identity, storage keys, branch workflow and working UI structure.
- Apply the smallest patch that satisfies the request. Never rewrite the whole page for copy, color, spacing or a single control.
- Read the current runtime evidence before reading or editing files, then inspect only the files and selectors that the patch needs.
- When elements are selected, patch the selected selector, its nearby structure and its styles first.
- For visual edits DESIGN.md is quality guidance. Do not redesign unless the user asks for a redesign, polish, layout, style or a visual fix.
- For large feature edits, go ahead right after the live evidence: the deliver, capability, runtime and self-test gates block concrete failures instead of a plan approval.
- Return concrete evidence for the changed user path. Stated confidence is not evidence.`;

export const CHAT_EMBEDDING_RULE = `PLATFORM APP AGENT / ASSISTANT RULE:
- An app with chat, an AI assistant, a copilot or conversational task execution sets manifest.agent.enabled and manifest.agent.visible to true, unless the user wants the agent hidden.
- The app-facing skill goes in manifest.agent.skill and a runtime persona in manifest.agent.system_prompt. Use no top-level skill or agent_ui.
- manifest.exports[] declares MCP tools only for real executable capabilities of the app, each with kind, mcp_instruction, ui_tooltip and inputSchema.
- Use no @kivostrell/agent-client, ChatPanel, useKivoAgent, useTool or custom in-app chat UI: the desktop shell renders the agent window.
- Use no kivoagent_invoke for platform-owned agent chat. It stays only where existing code calls ai.chat or llm:complete for a separate one-shot AI feature.
- A generated app skill, a downloaded SKILL.md and the /kivoapp flows point AI tools to manifest.agent and manifest.exports as the single place of declaration.`;

const appIdPlaceholder = '{{APP_ID}}';

const APP_AUTHORING_CONSTRAINTS_BLOCK = `APP AUTHORING CONSTRAINTS for ${appIdPlaceholder}:
- The target app id is ${appIdPlaceholder}. Leave the id in manifest.json as prepare wrote it.
- Replace the name "New app" and the empty description that prepare wrote: a short name for what the app does and one sentence, in the user's language.
- Keep the manifest and the app icon in sync: every file that the manifest names exists, and the icon shows what the app does.
- App scripts never declare a top-level \`state\`, \`mutateState\`, \`QV\`, \`initState\` or \`loadData\`.
- Load no script or stylesheet from the web, and use no eval().
- The first view renders without window.kivostrell, which the preview lacks.
- Keep the user's data in the app's database, or in the shared state if several people use the app, but not in localStorage.
The app is complete when these gates hold:
${formatCompletionGates()}`;

export const appAuthoringConstraintsBlock = (appId: string): string =>
  APP_AUTHORING_CONSTRAINTS_BLOCK.replaceAll(appIdPlaceholder, () => appId);

export const CREATE_APP_SELF_TEST_BLOCK = `INTERACTIVE SELF-TEST:
- The main user journey is tested by really typing, clicking and scrolling, and by asserting its visible result. DOM inspection alone is no evidence: the host plays the app's journeys.
- Give primary controls stable ids and labels, and show success and failure as text on the page.
- An app that is meant to produce a file must write a real one.

${renderJourneyGuide()}`;

export const RESPONSIVE_ACCEPTANCE_BLOCK = `RESPONSIVE ACCEPTANCE:
- The primary flow stays visible, scrollable and usable in a wide desktop window and at a width of 360 pixels, without scrolling sideways.
- Media apps also work in landscape.`;

export const PLATFORM_API_CONTRACT_BLOCK = `PLATFORM API CONTRACT:
- Call only members of window.kivostrell that exist; \`kivoapp rules\` lists them. Declare the capability of every call in manifest.json.
- A refused call resolves with { __error, message }. Show that message.
- Native processes need the capabilities host.process.spawn and host.process.daemon.`;

export const MANAGED_TOOL_CONTRACT_BLOCK = `MANAGED TOOL CONTRACT:
- Declare a native tool in manifest.binaries, as in { "name": "ffmpeg", "source": "managed_tool", "tool": "ffmpeg" }.
- Never rely on the user's PATH, and never download a program from app code.`;

export const LIBRARY_DEPENDENCY_CONTRACT_BLOCK = `LIBRARY DEPENDENCY CONTRACT:
- Declare shared libraries by their curated ids in manifest.shared_libs, as in ["dayjs"].
- Their globals exist before the app's code runs. Write no script element or import for them.`;

export const DESIGN_MD_BLOCK = `DESIGN.md - DESIGN CONTRACT FOR GENERATED APPS:
${readFileSync(new URL('../../resources/agent/DESIGN.md', import.meta.url), 'utf8').trim()}`;

export const FINAL_RUNTIME_REPAIR_SAFETY_BLOCK = `FINAL RUNTIME REPAIR SAFETY:
- Fix the cause of the blocker. Do not hide an error, fake a result or remove a feature to pass the check.
- Keep the user's data, the storage keys and the manifest identity as they are.`;
