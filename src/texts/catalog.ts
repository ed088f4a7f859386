// The shell's texts: one file and one namespace per feature.
import { STATUS_LABEL } from '@kivostrell/ui/narrative';
import { modelFailureSteps, modelFailureTexts } from '../../contracts/engine/model-failure.ts';
import {
  createTranslator,
  type Locale,
  type PlainKeyOf,
  type Translator,
} from '../../contracts/texts/translator.ts';
import { a2aStatusTexts, a2aTexts } from './a2a.ts';
import { appAgentTexts, mainChatTaskTexts } from './app-agent.ts';
import { appInfoTexts } from './app-info.ts';
import { appPanelTexts, appSurfaceTexts, buildPhaseTexts, detailPanelTexts } from './app-panel.ts';
import { appPermissionTexts } from './app-permissions.ts';
import { authoringTexts, creationCanvasTexts } from './authoring.ts';
import { branchTexts } from './branch.ts';
import { bridgeTexts } from './bridge.ts';
import { buildTexts } from './build-progress.ts';
import { cardTexts, runtimeInstallTexts, setupCardTexts } from './cards.ts';
import { chatTexts } from './chat.ts';
import { composerTexts } from './composer.ts';
import { cronTexts } from './cron.ts';
import { customLibraryTexts } from './custom-libraries.ts';
import { diagramTexts } from './diagram.ts';
import { elementEditTexts } from './element-edit.ts';
import { errorCardTexts } from './error-card.ts';
import { externalToolTexts } from './external-tools.ts';
import { feedbackTexts } from './feedback.ts';
import { gateTexts } from './gates.ts';
import { imTexts } from './im.ts';
import { installTexts } from './install.ts';
import { marketAccountTexts } from './market-account.ts';
import { marketBrowseTexts, marketServiceTexts } from './market-browse.ts';
import { marketPageTexts } from './market-page.ts';
import { marketEditorTexts, marketPublishTexts } from './market-publish.ts';
import { marketUpgradeTexts } from './market-upgrade.ts';
import { messageTexts } from './messages.ts';
import { mobileTexts } from './mobile.ts';
import { modelConfigTexts } from './model-config.ts';
import { modelSelectorTexts } from './model-selector.ts';
import { officialTexts } from './official.ts';
import { privacyTexts } from './privacy.ts';
import { sessionTexts } from './sessions.ts';
import { settingsTexts } from './settings.ts';
import { setupTexts } from './setup.ts';
import {
  receiveCodeTexts,
  shareActivityTexts,
  shareBarTexts,
  shareTexts,
  shareWizardTexts,
} from './share.ts';
import { shellTexts } from './shell.ts';
import { sidebarTexts } from './sidebar.ts';
import { toolConsentTexts } from './tool-consent.ts';
import { updateTexts } from './updates.ts';
import { welcomeTexts } from './welcome.ts';

export const catalog = {
  a2a: a2aTexts,
  a2aStatus: a2aStatusTexts,
  activityStatus: STATUS_LABEL,
  appAgent: appAgentTexts,
  appInfo: appInfoTexts,
  appPanel: appPanelTexts,
  appPermissions: appPermissionTexts,
  appSurface: appSurfaceTexts,
  authoring: authoringTexts,
  branch: branchTexts,
  bridge: bridgeTexts,
  build: buildTexts,
  buildPhase: buildPhaseTexts,
  cards: cardTexts,
  chat: chatTexts,
  composer: composerTexts,
  customLibraries: customLibraryTexts,
  creationCanvas: creationCanvasTexts,
  cron: cronTexts,
  detailPanel: detailPanelTexts,
  diagram: diagramTexts,
  elementEdit: elementEditTexts,
  errorCard: errorCardTexts,
  externalTools: externalToolTexts,
  feedback: feedbackTexts,
  gates: gateTexts,
  im: imTexts,
  install: installTexts,
  mainChatTask: mainChatTaskTexts,
  marketAccount: marketAccountTexts,
  marketBrowse: marketBrowseTexts,
  marketEditor: marketEditorTexts,
  marketPage: marketPageTexts,
  marketPublish: marketPublishTexts,
  marketService: marketServiceTexts,
  marketUpgrade: marketUpgradeTexts,
  messages: messageTexts,
  modelConfig: modelConfigTexts,
  modelFailure: modelFailureTexts,
  modelFailureStep: modelFailureSteps,
  modelSelector: modelSelectorTexts,
  official: officialTexts,
  privacy: privacyTexts,
  receiveCode: receiveCodeTexts,
  runtimeInstall: runtimeInstallTexts,
  mobile: mobileTexts,
  sessions: sessionTexts,
  settings: settingsTexts,
  setup: setupTexts,
  setupCards: setupCardTexts,
  share: shareTexts,
  shareActivity: shareActivityTexts,
  shareBar: shareBarTexts,
  shareWizard: shareWizardTexts,
  shell: shellTexts,
  sidebar: sidebarTexts,
  toolConsent: toolConsentTexts,
  updates: updateTexts,
  welcome: welcomeTexts,
};

export type Translate = Translator<typeof catalog>;
/** The key of a text that takes no values, for tables of labels. */
export type PlainTextKey = PlainKeyOf<typeof catalog>;

/** One function per locale, so that a memo that depends on `t` is recomputed on a switch. */
export const translators: Record<Locale, Translate> = {
  en: createTranslator(catalog, () => 'en'),
  zh: createTranslator(catalog, () => 'zh'),
};
