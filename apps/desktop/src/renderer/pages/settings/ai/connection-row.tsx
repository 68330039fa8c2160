import type { LlmConnectionWithStatus } from '@zorva-agent/core';
import { explainReason } from '@zorva-agent/core/utils';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { CircleCheck, KeyRound, MoreHorizontal, Pencil, Star, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { ConnectionIcon } from '@/components/entities/connection-icon.tsx';
import { RowLayout } from '@/components/settings/settings-row.tsx';
import { settingsUI } from '@/components/settings/settings-ui.ts';
import { HeaderIconButton } from '@/components/ui/header-icon-button.tsx';
import { ListBadge } from '@/components/ui/list-row.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '@/components/ui/styled-dropdown.tsx';
import { useAfterClose } from '@/hooks/use-after-close.ts';
import { useChange } from '@/hooks/use-setting.ts';
import { reportFailure } from '@/lib/failure.ts';
import { Rename } from '../page-parts.tsx';
import { describeConnection } from './connection-choices.ts';
import { changeConnection, deleteConnection, makeDefaultConnection } from './connection-commands.ts';

const SUCCESS_MS = 3000;
const ERROR_MS = 5000;

interface ConnectionRowProps {
  connection: LlmConnectionWithStatus;
  onReauthenticate: () => void;
}

export function ConnectionRow({ connection, onReauthenticate }: ConnectionRowProps) {
  const { slug, isDefault } = connection;
  const name = useChange(connection.name, (next) => changeConnection(slug, { name: next }));
  const [isRenaming, setRenaming] = useState(false);
  const { validation, validate } = useValidation(slug);
  const { afterClose, onCloseAutoFocus } = useAfterClose();
  const menuButton = useRef<HTMLButtonElement>(null);
  const opening = (open: () => void) => () =>
    afterClose(() => {
      // A dialog returns the focus to the element that had it when the dialog opened. That must be the menu's button,
      // because the menu entry disappears.
      menuButton.current?.focus();
      open();
    });
  const makeDefault = () =>
    makeDefaultConnection(slug).catch((error) => reportFailure('既定の接続を変更できませんでした', error));
  const remove = () => deleteConnection(slug).catch((error) => reportFailure('接続を削除できませんでした', error));

  const title = (
    <>
      <div className={cn('flex items-center gap-2', settingsUI.label)}>
        <ConnectionIcon connection={connection} size={14} />
        <span className="truncate">{name.value}</span>
        {isDefault && <ListBadge>既定</ListBadge>}
      </div>
      <p
        aria-live="polite"
        data-state={validation?.state}
        className={cn(
          settingsUI.description,
          'wrap-anywhere data-[state=error]:text-destructive-text data-[state=success]:text-success-text',
        )}
      >
        {validation?.text ?? describeConnection(connection)}
      </p>
    </>
  );

  return (
    <RowLayout title={title}>
      <DropdownMenu modal>
        <DropdownMenuTrigger asChild>
          <HeaderIconButton
            ref={menuButton}
            aria-label={`${name.value} の操作`}
            icon={<MoreHorizontal className="size-4" />}
          />
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
          <StyledDropdownMenuItem onSelect={opening(() => setRenaming(true))}>
            <Pencil />
            名前を変更
          </StyledDropdownMenuItem>
          {!isDefault && (
            <StyledDropdownMenuItem onSelect={makeDefault}>
              <Star />
              既定に設定
            </StyledDropdownMenuItem>
          )}
          <StyledDropdownMenuItem onSelect={opening(onReauthenticate)}>
            <KeyRound />
            再認証
          </StyledDropdownMenuItem>
          <StyledDropdownMenuItem disabled={validation?.state === 'validating'} onSelect={validate}>
            <CircleCheck />
            接続を検証
          </StyledDropdownMenuItem>
          <StyledDropdownMenuSeparator />
          <StyledDropdownMenuItem variant="destructive" onSelect={remove}>
            <Trash2 />
            削除
          </StyledDropdownMenuItem>
        </StyledDropdownMenuContent>
      </DropdownMenu>
      {isRenaming && (
        <Rename
          title="Rename Connection"
          placeholder="Enter connection name..."
          name={name.value}
          onRename={name.set}
          onClose={() => setRenaming(false)}
        />
      )}
    </RowLayout>
  );
}

/** Tests the connection, and shows the result for some seconds. */
function useValidation(slug: string) {
  const [validation, setValidation] = useState<{ state: 'validating' | 'success' | 'error'; text: string }>();
  const timer = useRef<number>(undefined);

  async function validate(): Promise<void> {
    clearTimeout(timer.current);
    setValidation({ state: 'validating', text: 'Validating...' });
    const outcome = await window.appBridge.testLlmConnection(slug).catch(() => null);
    if (outcome?.success) setValidation({ state: 'success', text: 'Connection valid' });
    else setValidation({ state: 'error', text: explainReason(outcome?.error || 'Validation failed') });
    timer.current = window.setTimeout(() => setValidation(undefined), outcome?.success ? SUCCESS_MS : ERROR_MS);
  }

  return { validation, validate };
}
