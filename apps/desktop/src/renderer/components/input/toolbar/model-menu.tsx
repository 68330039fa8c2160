/*
 * Renders the menu rows for choosing a model, a connection and a thinking level, and a footer with
 * the tokens in use. Nothing is stored here: the current values come in as props, and choices go
 * out through the optional callbacks. The rules about which models a connection offers come from
 * `model-choices.ts`, both for the flat list of one connection and for the submenus of several.
 * Both ways end in `Models`, which reports the chosen id.
 */
import type { ConnectionModel, LlmConnectionWithStatus } from '@zorva-agent/core';
import { getThinkingLevelName, THINKING_LEVELS } from '@zorva-agent/shared/agent/thinking-levels';
import { getModelId } from '@zorva-agent/shared/config/connection-rules';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { Check, CircleAlert } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { ConnectionIcon } from '@/components/entities/connection-icon.tsx';
import {
  DropdownMenuSub,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@/components/ui/styled-dropdown.tsx';
import { navigate, routes } from '@/lib/navigate.ts';
import type { ContextStatus, FreeFormInputProps } from '../composer-props.ts';
import { formatContextSize } from './context-usage.ts';
import { fixedModelOf, groupByProvider, modelsOf, titleOf } from './model-choices.ts';
import { useEffectiveConnection } from './use-effective-connection.ts';

// The three parts of the model picker's menu.

export function ModelChoice(props: FreeFormInputProps) {
  // The order of the returns below decides what the user sees. An unavailable connection hides all
  // choices, and the list of connections comes before the fixed model.
  const { currentModel, currentConnection, isEmptySession, onModelChange } = props;
  const { connections, connection } = useEffectiveConnection(currentConnection);
  // Undefined if the connection offers a choice, but also if an endpoint with a single model has
  // no `defaultModel`. In that case the normal list is shown.
  const fixedModel = fixedModelOf(connection);
  if (props.connectionUnavailable) return <UnavailableNotice />;
  // If there is no connection but a current model is set, this case is skipped. With `connection`
  // undefined, `modelsOf` then falls back to `ANTHROPIC_MODELS`.
  if (connections.length === 0 && !currentModel) {
    return (
      <StyledDropdownMenuItem onSelect={() => navigate(routes.view.settings('ai'))}>
        <Row title="接続を追加..." subtitle="設定 → AI" />
      </StyledDropdownMenuItem>
    );
  }

  // The connections are shown even if the current one has only one model. Without this, a new session could never
  // switch to another connection.
  if (isEmptySession && connections.length > 1) {
    // `groupByProvider` leaves out providers without connections, so a separator stands only
    // between two visible groups. `isCurrent` compares objects, not slugs, so `connection` has to
    // be an element of `connections`.
    return groupByProvider(connections).map(({ name, members }, index) => (
      <Fragment key={name}>
        {index > 0 && <StyledDropdownMenuSeparator />}
        <Caption className="text-[11px] tracking-wide uppercase">{name}</Caption>
        {members.map((member) => (
          <ConnectionChoice key={member.slug} {...props} connection={member} isCurrent={member === connection} />
        ))}
      </Fragment>
    ));
  }
  // The row is disabled because there is nothing to choose. It shows the model's id as it is,
  // without a lookup of a nicer name.
  if (fixedModel) {
    return (
      <StyledDropdownMenuItem disabled>
        <Row title={fixedModel} subtitle="接続のデフォルト" isChecked />
      </StyledDropdownMenuItem>
    );
  }
  // The caption appears only if the session names a connection and there are others it could be
  // confused with. The slug is reported with the model, because an id alone does not tell which
  // connection it belongs to.
  return (
    <>
      {currentConnection && connection && connections.length > 1 && (
        <>
          <Caption>{connection.name} を使用中</Caption>
          <StyledDropdownMenuSeparator />
        </>
      )}
      <Models
        models={modelsOf(connection)}
        current={currentModel}
        onChoose={(id) => onModelChange?.(id, connection?.slug)}
      />
    </>
  );
}

/**
 * An unset level counts as `think`. If the model has no thinking levels, the submenu cannot be
 * opened and the subtitle gives the reason, but the title still shows the level that is set.
 */
export function ThinkingChoice(props: FreeFormInputProps & { canThink: boolean }) {
  const { thinkingLevel = 'think', onThinkingLevelChange, canThink } = props;
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuSubTrigger disabled={!canThink} className="data-disabled:opacity-50">
        <Row title={getThinkingLevelName(thinkingLevel)} subtitle={canThink ? '推論の深さ' : 'このモデルでは未対応'} />
      </StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent className="max-w-[320px] min-w-[220px]">
        {THINKING_LEVELS.map(({ id, name, description }) => (
          <StyledDropdownMenuItem key={id} onSelect={() => onThinkingLevelChange?.(id)}>
            <Row title={name} subtitle={description} isChecked={id === thinkingLevel} />
          </StyledDropdownMenuItem>
        ))}
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/**
 * Without tokens, or with a count of 0, the separator is left out too, so the menu does not end in
 * a bare line. A count of 2,500,000 is shown as "2.5M".
 */
export function TokenFooter({ inputTokens, isCompacting }: ContextStatus) {
  if (!inputTokens) return null;
  return (
    <>
      <StyledDropdownMenuSeparator />
      <Caption className="flex items-center gap-1.5">
        <span className="flex-1">コンテキスト</span>
        {isCompacting && <Spinner />}
        {formatContextSize(inputTokens)} トークン使用中
      </Caption>
    </>
  );
}

/**
 * One connection in the list for an empty session. If it is authenticated, it opens a submenu with
 * its models. Otherwise it is a disabled row that says so.
 */
function ConnectionChoice(props: FreeFormInputProps & { connection: LlmConnectionWithStatus; isCurrent: boolean }) {
  const { connection, isCurrent, currentModel, onConnectionChange, onModelChange } = props;
  const { slug, name, isAuthenticated } = connection;
  const row = (
    <>
      <ConnectionIcon connection={connection} size={14} />
      <Row title={name} subtitle={isAuthenticated ? undefined : '未認証'} isChecked={isCurrent} />
    </>
  );
  if (!isAuthenticated) return <StyledDropdownMenuItem disabled>{row}</StyledDropdownMenuItem>;

  // Reports the new connection before the model, so the model arrives when the switch has already
  // been announced. For a model of the current connection only `onModelChange` is called.
  function choose(modelId: string) {
    if (!isCurrent) onConnectionChange?.(slug);
    onModelChange?.(modelId, slug);
  }

  // A fixed model becomes a list with one entry that can be selected, unlike the disabled row in
  // `ModelChoice`. Selecting it is how the user switches to this connection.
  const fixedModel = fixedModelOf(connection);
  const models = fixedModel ? [fixedModel] : modelsOf(connection);
  // Other connections get no `current`, because they may offer a model with the same id, which
  // would then be checked as well.
  return (
    <DropdownMenuSub>
      <StyledDropdownMenuSubTrigger className={cn(isCurrent && 'bg-foreground/5')}>{row}</StyledDropdownMenuSubTrigger>
      <StyledDropdownMenuSubContent className="max-w-[320px] min-w-[220px]">
        <Models models={models} current={isCurrent ? currentModel : undefined} onChoose={choose} />
      </StyledDropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/**
 * The ids serve as React keys, so they must be unique within the list. The whole list goes to
 * `titleOf`, since a title depends on its neighbours: if two models without a name of their own
 * share a short name, both rows show their ids.
 */
function Models(props: { models: readonly ConnectionModel[]; current?: string; onChoose(id: string): void }) {
  return props.models.map((model) => {
    const id = getModelId(model);
    const description = typeof model === 'string' ? undefined : model.description;
    return (
      <StyledDropdownMenuItem key={id} onSelect={() => props.onChoose(id)}>
        <Row title={titleOf(model, props.models)} subtitle={description} isChecked={id === props.current} />
      </StyledDropdownMenuItem>
    );
  });
}

/**
 * Returns a fragment, so the parent must be a flex row. `min-w-0` lets the text shrink below its
 * natural width, without which a long title would push the check mark out instead of being
 * truncated.
 */
function Row({ title, subtitle, isChecked }: { title: string; subtitle?: string; isChecked?: boolean }) {
  return (
    <>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{title}</span>
        {subtitle && <span className="block truncate text-xs text-muted-foreground">{subtitle}</span>}
      </span>
      {isChecked && <Check aria-label="選択中" className="size-3.5 shrink-0" />}
    </>
  );
}

/**
 * A plain element and not a menu item, so it cannot be selected.
 */
function Caption({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cn('truncate px-2 py-1.5 text-xs text-muted-foreground', className)}>{children}</div>;
}

/**
 * `whitespace-normal` lets the long sentence wrap within the fixed width, even if the menu around
 * it forbids line breaks.
 */
function UnavailableNotice() {
  return (
    <div className="flex w-[260px] flex-col items-center gap-1.5 px-3 py-4 text-center whitespace-normal">
      <CircleAlert className="size-7! text-destructive" />
      <p className="text-sm font-medium">接続を利用できません</p>
      <p className="text-xs text-muted-foreground">
        このセッションで使用していた接続は削除されています。続行するには新しいセッションを作成してください。
      </p>
    </div>
  );
}
