import { Button, type ButtonProps, cx, IconButton, Menu, MenuItem, Tooltip } from '@kivostrell/ui';
import { Ban, ChevronDown, GitBranch, GitCommitHorizontal, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import type { AppMode } from '../../../contracts/ipc/branch.ts';
import { useT } from '../../store/translate.ts';
import { type BranchAction, type BranchBarState, branchActions } from './branch-bar-rules.ts';

export interface AppBranchChoice {
  id: string;
  label: string;
  sublabel?: string;
  disabled?: boolean;
  /** `incoming`: an unmerged release of another variant of the app. */
  kind?: 'current' | 'incoming';
  accentColor?: string;
}

export interface AppBranchTabBarProps extends BranchBarState {
  onSwitchMode(mode: AppMode): void;
  onDiscardClick(): void;
  onMergeClick(): void;
  onIgnoreIncomingBranch?(): void;
  onAiMergeIncomingBranch?(): void;
  /** With more than one, the Branch tab opens a menu of them. */
  branchChoices?: readonly AppBranchChoice[];
  selectedBranchChoiceId?: string;
  onSelectBranchChoice?(id: string): void;
  hasIncomingBranchUpdates?: boolean;
}

/** Shows which copy of an app is on screen, and offers the operations on its branch. */
export function AppBranchTabBar(props: AppBranchTabBarProps) {
  const { mode, hasMain, busy, onSwitchMode } = props;
  const t = useT();
  const [left, right] = branchActions(props, t);
  const handlers = {
    discard: props.onDiscardClick,
    merge: props.onMergeClick,
    publish: props.onPublishClick,
    ignore: props.onIgnoreIncomingBranch,
    aiMerge: props.onAiMergeIncomingBranch,
  };
  const buttonOf = ({ name, isDisabled, tooltip }: BranchAction) => ({
    size: 'sm' as const,
    'data-operation': name,
    title: tooltip,
    disabled: isDisabled,
    'aria-disabled': isDisabled || undefined,
    onClick: () => handlers[name]?.(),
  });
  return (
    <div className="flex h-9 shrink-0 items-center gap-1.5 border-b border-line px-2">
      <div role="tablist" aria-label="app-branch-tabs" className="mr-auto flex self-stretch">
        <ViewTab
          mode="main"
          isSelected={mode === 'main'}
          isDisabled={Boolean(busy) || !hasMain}
          title={hasMain ? undefined : t('branch.noMain')}
          onClick={() => onSwitchMode('main')}
        />
        <BranchTab {...props} />
      </div>
      {left.name === 'ignore' ? (
        <Tooltip side="bottom" content={left.isDisabled ? undefined : left.tooltip}>
          <IconButton
            {...buttonOf(left)}
            icon={Ban}
            label={t('branch.ignore')}
            title={undefined}
            className="enabled:text-danger"
          />
        </Tooltip>
      ) : (
        <IconButton {...buttonOf(left)} icon={Trash2} label={t('branch.discard')} />
      )}
      <Button
        {...buttonOf(right)}
        className="min-w-13 enabled:border-accent enabled:text-done-text"
      >
        {t(`branch.${right.name}`)}
      </Button>
    </div>
  );
}

function BranchTab(props: AppBranchTabBarProps) {
  const t = useT();
  const tab = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const choices = (props.branchChoices ?? []).filter(({ id, label }) => id && label);
  const selectedId = props.selectedBranchChoiceId ?? choices[0]?.id;
  const hasMenu = choices.length > 1;
  const canOpen = hasMenu && props.mode === 'branch' && !props.busy;
  if (isOpen && !canOpen) setIsOpen(false);
  const hasUpdates =
    props.hasIncomingBranchUpdates ??
    choices.some(({ kind, disabled }) => kind === 'incoming' && !disabled);
  return (
    <>
      <ViewTab
        ref={tab}
        mode="branch"
        isSelected={props.mode === 'branch'}
        isDisabled={Boolean(props.busy)}
        hasChanges={props.hasBranchChanges}
        {...(hasMenu && { title: t('branch.selectBranch'), 'aria-haspopup': 'menu' })}
        onClick={() => (canOpen ? setIsOpen(!isOpen) : props.onSwitchMode('branch'))}
      >
        {hasMenu && <ChevronDown className="size-3" />}
        {hasUpdates && (
          <span
            data-app-branch-update-dot
            className="absolute top-1.5 right-1 size-1.5 rounded-full bg-danger"
          />
        )}
      </ViewTab>
      <Menu
        open={isOpen}
        onOpenChange={setIsOpen}
        anchor={tab}
        finalFocus={tab}
        aria-label={t('branch.selectBranch')}
        data-app-branch-menu
        className="max-w-75 min-w-55"
      >
        {choices.map(({ id, label, sublabel, disabled, kind, accentColor }) => (
          <MenuItem
            key={id}
            title={sublabel}
            disabled={disabled}
            isSelected={id === selectedId}
            onClick={() => props.onSelectBranchChoice?.(id)}
          >
            <span
              className="block border-l-3 border-accent pl-2"
              style={{ borderColor: accentColor ?? (kind === 'current' ? '#FF7AB6' : undefined) }}
            >
              <span className="block truncate">{label}</span>
              {sublabel && <span className="block truncate text-xs text-muted">{sublabel}</span>}
            </span>
          </MenuItem>
        ))}
      </Menu>
    </>
  );
}

interface ViewTabProps extends ButtonProps {
  mode: AppMode;
  isSelected: boolean;
  isDisabled: boolean;
  hasChanges?: boolean;
}

function ViewTab(props: ViewTabProps) {
  const { mode, isSelected, isDisabled, hasChanges, onClick, children, ...button } = props;
  const t = useT();
  const Icon = mode === 'main' ? GitCommitHorizontal : GitBranch;
  return (
    <Button
      {...button}
      tone="plain"
      role="tab"
      aria-selected={isSelected}
      // Not `disabled`: a tab must keep the focus during the switch that it started.
      aria-disabled={isDisabled || undefined}
      onClick={isDisabled ? undefined : onClick}
      className={cx(
        'relative -mb-px flex min-w-22 items-center justify-center gap-1.5 border-b-2 px-2.5 text-[13px] whitespace-nowrap -outline-offset-2',
        isSelected ? 'border-accent font-semibold' : 'border-transparent text-muted',
        isDisabled ? 'cursor-not-allowed opacity-50' : 'hover:text-primary',
      )}
    >
      <Icon className={hasChanges ? 'text-warn' : 'text-accent'} />
      <span data-app-branch-label={mode}>{t(`branch.${mode}`)}</span>
      {children}
    </Button>
  );
}
