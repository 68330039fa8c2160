/*
 * Draws one workspace's card for overriding the app's connection, model and thinking level. Each
 * choice is a workspace setting of its own, and leaving it unset means that the app setting
 * applies. The collapsed header condenses the stored overrides into one line, and the rows inside
 * read and write the same setting objects. The chosen connection also decides which models the
 * model row offers.
 */
import type { LlmConnectionWithStatus, Workspace } from '@zorva-agent/core';
import { getThinkingLevelName } from '@zorva-agent/shared/agent/thinking-levels';
import { getModelShortName } from '@zorva-agent/shared/config/models';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { WorkspaceIcon } from '@/components/entities/workspace-icon.tsx';
import type { SettingsMenuSelectOption } from '@/components/settings/option-list.tsx';
import { SettingsCard } from '@/components/settings/settings-card.tsx';
import { SettingsMenuSelectRow } from '@/components/settings/settings-menu-select.tsx';
import { SettingsRowLabel } from '@/components/settings/settings-row.tsx';
import { settingsUI } from '@/components/settings/settings-ui.ts';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import type { Setting } from '@/hooks/use-setting.ts';
import { useWorkspaceSetting, useWorkspaceSettings } from '../use-workspace-settings.ts';
import { getConnectionOptions, getModelOptionsForConnection, THINKING_OPTIONS } from './connection-choices.ts';

/**
 * The empty value stands for "no override" in the menus only. OverrideRow turns it back into
 * `undefined` before it stores anything.
 */
const NO_OVERRIDE = { value: '', label: 'Use default', description: 'Inherit from app settings' } as const;

interface WorkspaceOverrideCardProps {
  workspace: Workspace;
  llmConnections: LlmConnectionWithStatus[];
}

export function WorkspaceOverrideCard({ workspace, llmConnections }: WorkspaceOverrideCardProps) {
  const [isExpanded, setExpanded] = useState(false);
  const settings = useWorkspaceSettings(workspace.id);
  const connection = useWorkspaceSetting(workspace.id, 'defaultLlmConnection');
  const model = useWorkspaceSetting(workspace.id, 'model');
  const thinking = useWorkspaceSetting(workspace.id, 'thinkingLevel');
  // The connection that new chats would use: the overriding one if set, otherwise the app default.
  // A stored slug that matches no connection leaves this undefined instead of falling back to the
  // default, and the model options are then requested for `undefined`.
  const effective = llmConnections.find(({ slug, isDefault }) =>
    connection.value ? slug === connection.value : isDefault,
  );
  // Unset settings give falsy entries, which the filter drops. With no connection override but a
  // model and a thinking level, two names remain. A connection slug that is not in the list is
  // shown as it is, so the override stays visible.
  const overrides = [
    connection.value && (effective?.name ?? connection.value),
    model.value && getModelShortName(model.value),
    thinking.value && getThinkingLevelName(thinking.value),
  ].filter(Boolean);
  // An empty list joins to an empty string, which is falsy and so becomes "Using defaults". That
  // text must wait for `settings.value`, because before loading the three settings cannot be told
  // apart from unset ones.
  const summary = settings.value ? overrides.join(' · ') || 'Using defaults' : (settings.error ?? 'Loading...');

  return (
    <SettingsCard divided={false} role="group" aria-label={workspace.name}>
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
        className={cn(
          'flex w-full items-center gap-3 rounded-xl px-4 py-3 aria-expanded:rounded-b-none',
          settingsUI.pressable,
        )}
      >
        <WorkspaceIcon workspace={workspace} className="size-7 rounded-full text-xs" />
        <SettingsRowLabel label={workspace.name} description={summary} className="min-w-0 flex-1 *:truncate" />
        <ChevronRight className={cn('size-4 text-muted-foreground transition-transform', isExpanded && 'rotate-90')} />
      </button>
      <AnimatedCollapsibleContent isOpen={isExpanded}>
        <SettingsCard className="rounded-none border-t border-foreground/6 bg-transparent shadow-none">
          <OverrideRow
            label="Connection"
            description="API connection for new chats"
            setting={connection}
            options={getConnectionOptions(llmConnections)}
          />
          <OverrideRow
            label="Model"
            description="AI model for new chats"
            setting={model}
            options={getModelOptionsForConnection(effective)}
          />
          <OverrideRow
            label="Thinking"
            description="Reasoning depth for new chats"
            setting={thinking}
            options={THINKING_OPTIONS}
          />
        </SettingsCard>
      </AnimatedCollapsibleContent>
    </SettingsCard>
  );
}

interface OverrideRowProps<Value extends string> {
  label: string;
  description: string;
  setting: Setting<Value | undefined>;
  options: SettingsMenuSelectOption<Value>[];
}

/**
 * Adds the "Use default" entry in front of the options and widens the value type by the empty
 * string to make room for it. Picking that entry calls `setting.set(undefined)`, which clears the
 * override; another value is passed on unchanged.
 */
function OverrideRow<Value extends string>({ setting, options, ...row }: OverrideRowProps<Value>) {
  return (
    <SettingsMenuSelectRow<Value | ''>
      {...row}
      options={[NO_OVERRIDE, ...options]}
      value={setting.value ?? ''}
      onValueChange={(value) => setting.set(value || undefined)}
    />
  );
}
