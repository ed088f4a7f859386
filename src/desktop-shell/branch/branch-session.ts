// The state of an app's two copies while its editor is open, and the operations on them.
import { createStore } from 'zustand';
import type { PreparedPrompt } from '../../../contracts/authoring/page-messages.ts';
import type { AppBranchState, AppMode } from '../../../contracts/ipc/branch.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import { desktopAPI } from '../../desktop-api.ts';
import { isAgentWorkingOn } from '../../store/agent-work.ts';
import {
  APP_CONTENT_UPDATED_EVENT,
  dispatchAppEvent,
  onAppEvent,
} from '../../store/apps/app-events.ts';
import { useAppStore } from '../../store/apps/app-store.ts';
import { t } from '../../store/translate.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';
import { assertOk, performOnBranch } from './branch-operations.ts';
import {
  type IncomingBranchReview,
  incomingBranchReviewKey,
  readIgnoredIncomingBranchKeys,
  withMergeContext,
  writeIgnoredIncomingBranchKeys,
} from './incoming-review.ts';
import { setUnderReview } from './reviewed-apps.ts';

export type BranchOperation = 'merge' | 'discard' | 'ignore';

interface BranchSessionState {
  /** Undefined until it has been read. */
  copies: AppBranchState | undefined;
  isBusy: boolean;
  /** The edit chat is working on a message. */
  isAuthoring: boolean;
  review: IncomingBranchReview | undefined;
  /** The review keys of the releases that were ignored or merged. */
  ignoredKeys: readonly string[];
  /** The outcome of the last operation. */
  notice: { text: string; isError: boolean } | undefined;
}

const branchAPI = () => desktopAPI()?.appBranch;

export class BranchSession {
  readonly state = createStore<BranchSessionState>(() => ({
    copies: undefined,
    isBusy: false,
    isAuthoring: false,
    review: undefined,
    ignoredKeys: [],
    notice: undefined,
  }));
  readonly #appId: string;
  /** The main process reports identical copies as "main", so the chosen tab is remembered here. */
  #prefersBranch = true;
  #isClosed = false;
  /** The copies were to be read again while an operation was running. */
  #isOutdated = false;
  /** The last request's. The user may leave it while the agent merges. */
  #requestedReview: IncomingBranchReview | undefined;

  constructor(appId: string) {
    this.#appId = appId;
  }

  /** Shows the branch copy. The returned function goes back to the stable one. */
  open(): () => void {
    this.#prefersBranch = true;
    this.#isClosed = false;
    const ignoredKeys = readIgnoredIncomingBranchKeys(this.#appId);
    this.state.setState({ copies: undefined, notice: undefined, review: undefined, ignoredKeys });
    void this.refresh();
    const stop = onAppEvent(APP_CONTENT_UPDATED_EVENT, this.#appId, (update) => {
      // The install has left the view alone, but in the editor the user waits for the change.
      if (update.installMode === 'branch' && update.activeMode === 'main')
        this.#prefersBranch = true;
      return this.refresh();
    });
    const unfollow = useUIStore.subscribe(({ editingAppId, editorCollapsed }, before) => {
      const isBack = before.editorCollapsed && !editorCollapsed;
      if (isBack && editingAppId === this.#appId) void this.refresh();
    });
    return () => {
      this.#prefersBranch = false;
      this.#isClosed = true;
      stop();
      unfollow();
      const { review } = this.state.getState();
      if (review) this.leaveReview('main').catch((error) => console.warn('[branch]', error));
      else void this.#leaveBranch();
    };
  }

  async refresh(): Promise<void> {
    const copies = await this.#read();
    // In the middle of a switch, the stable copy would cover the app, and take the keyboard from it.
    if (this.state.getState().isBusy) this.#isOutdated = true;
    else if (copies) await this.#follow(copies);
  }

  async #follow(copies: AppBranchState): Promise<void> {
    // The user is on the Branch tab, and the branch has just come to differ from what is shown.
    const isWanted = this.#prefersBranch && !this.#isClosed && !this.state.getState().review;
    if (!isWanted || copies.mode !== 'main' || !differ(copies)) return this.#publish(copies);
    // Both copies share their data, which a change must not convert before it has passed its test.
    const isUntested = this.state.getState().isAuthoring || isAgentWorkingOn(this.#appId);
    if (isUntested || isCollapsed()) {
      return this.state.setState({ copies: { ...copies, mode: 'branch' } });
    }
    await this.#run('switch', async () => {
      await this.#switchMode('branch');
      // The change may concern the name and the icon.
      await useAppStore.getState().refreshAppFromDisk(this.#appId);
    });
  }

  #publish(copies: AppBranchState): void {
    const { review } = this.state.getState();
    const mode =
      review || (this.#prefersBranch && !copies.hasBranchChanges) ? 'branch' : copies.mode;
    this.state.setState({ copies: { ...copies, mode } });
  }

  /** Also ends a review. */
  switchTo(mode: AppMode): Promise<void> {
    return this.#run('switch', async () => {
      await this.#show(mode);
      this.state.setState({ review: undefined });
    });
  }

  /** Locks the controls while `work` runs. What it throws becomes the notice. */
  async runExclusively(work: () => Promise<void>, describeFailure: (reason: string) => string) {
    if (this.state.getState().isBusy) return;
    const wasClosed = this.#isClosed;
    this.state.setState({ isBusy: true, notice: undefined });
    try {
      await work();
    } catch (error) {
      this.notify(describeFailure(messageOf(error)), true);
    }
    let copies = await this.#read();
    const wasOutdated = this.#isOutdated;
    while (this.#isOutdated) {
      this.#isOutdated = false;
      copies = await this.#read();
    }
    this.state.setState({ isBusy: false });
    // Only then, or a switch that is refused would be repeated for ever.
    if (copies && wasOutdated) await this.#follow(copies);
    else if (copies) this.#publish(copies);
    if (!wasClosed) void this.#leaveBranch();
  }

  notify(text: string | undefined, isError = false): void {
    this.state.setState({ notice: text === undefined ? undefined : { text, isError } });
  }

  /** Takes the incoming branch out of the view, even if its review has not begun. */
  async leaveReview(mode: AppMode = 'branch'): Promise<void> {
    this.state.setState({ review: undefined });
    this.#prefersBranch = mode === 'branch';
    await this.#switchMode(mode);
  }

  /** Shows the branch copy, which the run is about to change. Throws if that is refused. */
  async preparePrompt(prompt: string): Promise<PreparedPrompt> {
    // A queued request may start when the user has left the editor and uses the stable copy.
    if (!this.#isClosed && !isCollapsed()) await this.#show('branch');
    await this.refresh();
    this.#requestedReview = this.state.getState().review;
    return withMergeContext(prompt, this.#requestedReview);
  }

  /** Call it once the view shows the incoming branch. Undefined goes back to the user's own. */
  setReview(review: IncomingBranchReview | undefined): void {
    this.state.setState({ review });
    void this.refresh();
  }

  beginRun(): void {
    this.state.setState({ isAuthoring: true, notice: undefined });
  }

  /** Comparing changes nothing, so a run that delivers after a review's request has merged it. */
  noteDelivery(): void {
    this.#dismissReview(this.#requestedReview);
    this.#requestedReview = undefined;
  }

  endRun(): void {
    this.state.setState({ isAuthoring: false });
    // The editor may have been closed while its view showed the branch copy.
    void this.refresh().then(() => this.#leaveBranch());
  }

  async perform(operation: BranchOperation): Promise<void> {
    // The agent may have begun while the user was asked. Its half-finished work must not be merged.
    if (isAgentWorkingOn(this.#appId) || this.state.getState().isAuthoring) {
      return this.notify(t('branch.agentBusy'), true);
    }
    if (operation === 'ignore') return this.#run(operation, () => this.#ignoreReview());
    return this.#run(operation, async () => {
      await performOnBranch(operation, this.#appId);
      this.#prefersBranch = false;
      const notice = { text: t(`branch.${operation}Done`), isError: false };
      this.state.setState({ notice, review: undefined });
      dispatchAppEvent(APP_CONTENT_UPDATED_EVENT, this.#appId, { op: operation });
    });
  }

  /** Without its editor, an app shows its stable copy. */
  async #leaveBranch(): Promise<void> {
    if (!this.#isClosed) return;
    const copies = await this.#read();
    // It may have been opened again.
    if (!this.#isClosed || copies?.mode !== 'branch' || !differ(copies)) return;
    await this.#run('switch', () => this.#switchMode('main'));
  }

  async #ignoreReview(): Promise<void> {
    this.#dismissReview(this.state.getState().review);
    await this.leaveReview();
    this.notify(t('branch.ignoreDone'));
  }

  #dismissReview(review: IncomingBranchReview | undefined): void {
    if (!review) return;
    const { review: current, ignoredKeys } = this.state.getState();
    const keys = [...new Set([...ignoredKeys, incomingBranchReviewKey(review)])];
    writeIgnoredIncomingBranchKeys(this.#appId, keys);
    this.state.setState({
      review: current === review ? undefined : current,
      ignoredKeys: keys,
    });
  }

  async #show(mode: AppMode): Promise<void> {
    const copies = await this.#read();
    // During a review the view shows the incoming branch, which only a switch replaces.
    if (!copies || this.state.getState().review || (differ(copies) && copies.mode !== mode)) {
      await this.#switchMode(mode);
    }
    this.#prefersBranch = mode === 'branch';
  }

  /** Every switch makes the main process drop the incoming branch's preview. */
  async #switchMode(mode: AppMode): Promise<void> {
    const reply = await branchAPI()?.switchMode?.(this.#appId, mode);
    assertOk(reply);
    // The app list holds the previewed page, which must never be loaded as the user's own.
    if (reply && 'clearedIncomingPreview' in reply && reply.clearedIncomingPreview) {
      await useAppStore.getState().refreshAppFromDisk(this.#appId);
    }
    setUnderReview(this.#appId, false);
  }

  #run(name: BranchOperation | 'switch', work: () => Promise<void>): Promise<void> {
    return this.runExclusively(work, (reason) => t(`branch.${name}Failed`, { reason }));
  }

  async #read(): Promise<AppBranchState | null | undefined> {
    try {
      return await branchAPI()?.getMode?.(this.#appId);
    } catch (error) {
      console.warn(`[branch] getMode failed for ${this.#appId}:`, error);
      return undefined;
    }
  }
}

/** The user has made room for the app, and may be working with its stable copy. */
const isCollapsed = () => useUIStore.getState().editorCollapsed;

const differ = ({ hasMain, hasBranchChanges }: AppBranchState) => hasMain && hasBranchChanges;
