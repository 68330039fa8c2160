/*
 * Shows the form with which the user answers a request from the agent, either for a permission or
 * for a credential. The `type` of the state picks the form, and its `data` is handed on as
 * `request`. The answer leaves through the one `onResponse` callback, so nothing is stored here.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Key } from 'lucide-react';
import type * as Bridge from '../../../../shared/types.ts';
import { CredentialForm } from '../credential-form.tsx';
import { PermissionRequest, type PermissionResponse } from './permission-request.tsx';

export type StructuredInputState =
  | { type: 'permission'; data: Bridge.PermissionRequest }
  | { type: 'credential'; data: Bridge.CredentialRequest };

export type StructuredResponse = PermissionResponse | Bridge.CredentialResponse;

interface FormProps {
  onResponse(response: StructuredResponse): void;
  unstyled?: boolean;
}

/** The form for a request from the agent. */
export function StructuredInput({ state, ...props }: FormProps & { state: StructuredInputState }) {
  // The check on `type` also narrows `data`, so each form gets its own kind of request. The
  // request's id is the key: when a second request of the same type follows, React mounts a new
  // form, and state from the first one cannot carry over.
  return state.type === 'permission' ? (
    <PermissionRequest key={state.data.requestId} request={state.data} {...props} />
  ) : (
    <CredentialRequest key={state.data.requestId} request={state.data} {...props} />
  );
}

export function CredentialRequest({
  request,
  onResponse,
  unstyled,
}: FormProps & { request: Bridge.CredentialRequest }) {
  // `unstyled` drops the corners, border and shadow, but the background stays.
  return (
    <CredentialForm
      request={request}
      onResponse={onResponse}
      className={cn('bg-background', !unstyled && 'rounded-[8px] border shadow-middle')}
    >
      <div className="flex gap-2.5">
        <Key className="mt-0.5 size-4 shrink-0" />
        <div className="min-w-0">
          <p className="text-sm font-medium">
            Authentication Required
            <span className="ml-2 text-xs font-normal text-muted-foreground">({request.sourceName})</span>
          </p>
          {request.description && <p className="text-xs text-muted-foreground">{request.description}</p>}
        </div>
      </div>
    </CredentialForm>
  );
}
