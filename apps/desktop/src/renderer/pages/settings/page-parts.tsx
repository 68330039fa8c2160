import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { type ComponentProps, type ReactNode, useEffect, useState } from 'react';
import { SettingsAlert } from '@/components/settings/settings-alert.tsx';
import { SettingsCard, SettingsCardContent } from '@/components/settings/settings-card.tsx';
import { SettingsSection, type SettingsSectionProps } from '@/components/settings/settings-section.tsx';
import { SettingsToggle } from '@/components/settings/settings-toggle.tsx';
import { RenameDialog } from '@/components/ui/rename-dialog.tsx';
import { useHasDocs } from '@/hooks/use-services.ts';
import type { Setting } from '@/hooks/use-setting.ts';
import { type DocFeature, openDocs } from '@/lib/doc-links.ts';

// Parts that several settings pages use.

export const TABLE_OPTIONS = { searchable: true, maxHeight: 350, fullscreen: true };

/**
 * Takes the place of sections whose values are not loaded. Shows the error, or a spinner while loading. The spinner
 * appears after a short delay, so that quick loading does not make it flash.
 */
export function NotLoaded({ error, children }: { error?: string; children?: ReactNode }) {
  if (!error)
    return <Spinner className="mx-auto my-24 text-muted-foreground transition-opacity delay-200 starting:opacity-0" />;
  return (
    <SettingsAlert title="設定を読み込めませんでした" description={error}>
      {children}
    </SettingsAlert>
  );
}

export function CardSection({ children, ...section }: SettingsSectionProps) {
  return (
    <SettingsSection {...section}>
      <SettingsCard>{children}</SettingsCard>
    </SettingsSection>
  );
}

interface SwitchRowProps extends Pick<ComponentProps<typeof SettingsToggle>, 'label' | 'description'> {
  setting: Setting<boolean> | Setting<boolean | undefined>;
}

export function SwitchRow({ setting, ...row }: SwitchRowProps) {
  return <SettingsToggle {...row} checked={setting.value ?? false} onCheckedChange={setting.set} />;
}

/** A section that explains a subject in a few paragraphs. */
export function AboutSection(props: { title: string; feature: DocFeature; children: ReactNode }) {
  const { title, feature, children } = props;
  const hasDocs = useHasDocs();
  return (
    <CardSection title={title}>
      <SettingsCardContent className="flex flex-col items-start gap-2 text-sm leading-relaxed text-muted-foreground [&_strong]:font-medium [&_strong]:text-foreground">
        {children}
        {hasDocs && (
          <button
            type="button"
            className="focus-ring rounded-sm text-foreground underline underline-offset-2"
            onClick={() => void openDocs(feature)}
          >
            詳しく見る
          </button>
        )}
      </SettingsCardContent>
    </CardSection>
  );
}

interface RenameProps {
  title: string;
  placeholder: string;
  name: string;
  /** Called only if the person has changed the name. Must call `onStored` when the name is stored. */
  onRename: (name: string, onStored: () => void) => void;
  onClose: () => void;
}

/**
 * A dialog for changing a name. It is open as long as it is mounted. If the name cannot be stored, the dialog stays open,
 * so that the typed name is not lost. When it closes, the focus returns to the element that had it before.
 */
export function Rename({ name, onRename, onClose, ...texts }: RenameProps) {
  const [text, setText] = useState(name);
  const [oldName] = useState(name); // `name` is the new one while that is being stored
  const [opener] = useState(document.activeElement);
  useEffect(() => () => void (opener instanceof HTMLElement && opener.focus()), [opener]);

  function submit() {
    if (text.trim() === oldName) onClose();
    else onRename(text.trim(), onClose);
  }

  return <RenameDialog open onOpenChange={onClose} value={text} onValueChange={setText} onSubmit={submit} {...texts} />;
}
