/*
 * Builds the status and label entries from the menu components that the surrounding context
 * supplies, so the entries are not tied to one kind of menu. Data flows down from the workspace
 * atoms, and choices go back through the callbacks; nothing here stores a selection. Labels form a
 * tree, which `LabelMenuItems` walks by rendering itself inside a submenu for each label with
 * children.
 */
import type { LabelConfig } from '@zorva-agent/core';
import { flattenLabels } from '@zorva-agent/shared/labels';
import { useAtomValue } from 'jotai';
import { Check, Tag } from 'lucide-react';
import type { ReactNode } from 'react';
import { labelsAtom, statusConfigsAtom } from '@/atoms/workspace-data.ts';
import { useMenuComponents } from '@/components/ui/menu-context.tsx';
import { LabelIcon } from './label-icon.tsx';
import { StatusGlyph } from './session-statuses.tsx';

// Menu entries for statuses and labels, for one session or several.

interface StatusMenuItemsProps {
  /** Null if the sessions have different statuses. */
  activeStateId: string | null;
  /**
   * Also called when the user picks the status that is already active.
   */
  onSelect: (statusId: string) => void;
}

interface LabelChoice {
  appliedLabelIds: ReadonlySet<string>;
  /**
   * Receives only the id. The caller decides whether this adds or removes the label.
   */
  onToggle: (labelId: string) => void;
}

export function StatusSubmenu(props: StatusMenuItemsProps) {
  // With mixed statuses the trigger gets an empty box in place of the glyph, and no entry below it
  // is marked as current.
  const { activeStateId } = props;
  return (
    <Submenu icon={activeStateId ? <StatusGlyph statusId={activeStateId} /> : <IconBox />} name="ステータス">
      <StatusMenuItems {...props} />
    </Submenu>
  );
}

export function StatusMenuItems({ activeStateId, onSelect }: StatusMenuItemsProps) {
  const { MenuItem } = useMenuComponents();
  return useAtomValue(statusConfigsAtom).map(({ id, label }) => (
    <MenuItem
      key={id}
      textValue={label}
      aria-current={id === activeStateId}
      className="aria-[current=true]:font-medium"
      onSelect={() => onSelect(id)}
    >
      <StatusGlyph statusId={id} />
      {label}
      {id === activeStateId && <Check className="ml-auto" />}
    </MenuItem>
  ));
}

export function LabelSubmenu({ count, ...choice }: LabelChoice & { count?: number }) {
  const labels = useAtomValue(labelsAtom);
  // Without labels the whole submenu is left out, so the user never opens an empty one.
  if (labels.length === 0) return null;
  return (
    <Submenu icon={<Tag />} name="ラベル" count={count}>
      <LabelMenuItems labels={labels} {...choice} />
    </Submenu>
  );
}

/**
 * A label with children cannot be toggled through its submenu trigger, so it is repeated as the
 * first item inside, above the separator. An empty `children` array counts as no children. The
 * number on the trigger counts label ids from a set, so a label that a session has twice adds one.
 */
export function LabelMenuItems({ labels, ...choice }: LabelChoice & { labels: LabelConfig[] }) {
  const { Separator } = useMenuComponents();
  return labels.map((label) =>
    label.children?.length ? (
      <Submenu
        key={label.id}
        icon={<LabelDot label={label} />}
        name={label.name}
        count={flattenLabels([label]).filter(({ id }) => choice.appliedLabelIds.has(id)).length}
      >
        <LabelItem label={label} {...choice} />
        <Separator />
        <LabelMenuItems labels={label.children} {...choice} />
      </Submenu>
    ) : (
      <LabelItem key={label.id} label={label} {...choice} />
    ),
  );
}

interface SubmenuProps {
  icon: ReactNode;
  name: string;
  count?: number;
  /** The class names of the submenu's content. */
  className?: string;
  children: ReactNode;
}

/**
 * A count of zero, which is also the default, shows no number. The explicit comparison matters,
 * because React would print a bare 0.
 */
export function Submenu({ icon, name, count = 0, className, children }: SubmenuProps) {
  const { Sub, SubTrigger, SubContent } = useMenuComponents();
  return (
    <Sub>
      <SubTrigger textValue={name}>
        {icon}
        <span className="min-w-0 flex-1 truncate">{name}</span>
        {count > 0 && <span className="text-xs text-muted-foreground tabular-nums">{count}</span>}
      </SubTrigger>
      <SubContent className={className}>{children}</SubContent>
    </Sub>
  );
}

function LabelItem({ label, appliedLabelIds, onToggle }: LabelChoice & { label: LabelConfig }) {
  const { MenuItem } = useMenuComponents();
  const isApplied = appliedLabelIds.has(label.id);
  return (
    <MenuItem
      role="menuitemcheckbox"
      aria-checked={isApplied}
      onSelect={(event) => {
        event.preventDefault(); // keeps the menu open for the next label
        onToggle(label.id);
      }}
    >
      <LabelDot label={label} />
      <span className="min-w-0 flex-1 truncate">{label.name}</span>
      <IconBox>{isApplied && <Check className="size-3.5" />}</IconBox>
    </MenuItem>
  );
}

/**
 * The "lg" circle has a diameter of 10, which matches the forced 10 px size, so it is drawn
 * unscaled in the middle of the box.
 */
function LabelDot({ label }: { label: LabelConfig }) {
  return (
    <IconBox>
      <LabelIcon label={label} size="lg" hasChildren={Boolean(label.children?.length)} className="size-[10px]!" />
    </IconBox>
  );
}

/**
 * Takes up its width even when empty. This keeps names aligned beside a missing glyph, and
 * reserves the place of the check mark on labels that are not applied.
 */
function IconBox({ children }: { children?: ReactNode }) {
  return <span className="flex size-3.5 shrink-0 items-center justify-center">{children}</span>;
}
