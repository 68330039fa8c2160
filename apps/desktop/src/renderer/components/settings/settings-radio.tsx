/*
 * Offers one choice among several as radio buttons, either as compact options or as cards that can
 * unfold more content. A group passes its value and its callback down through a context, and each
 * option or card compares its own value with the group's to know whether it is chosen. A click
 * calls the group's callback, and the look changes once the caller passes the new value. Cards
 * also work without a group, driven by their own props.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ComponentProps, createContext, type ReactNode, use } from 'react';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import { SettingsCard } from './settings-card.tsx';
import { SettingsRowLabel } from './settings-row.tsx';
import { settingsUI } from './settings-ui.ts';

/** A choice between several values. `onValueChange` is also called if the user chooses the current value again. */
export interface Choice<Value extends string> {
  value: Value;
  /**
   * Must stay a method signature. TypeScript compares method parameters less strictly than those
   * of function properties, which lets a group of a narrow Value type fill the context of plain
   * strings.
   */
  onValueChange(value: Value): void;
  'aria-label'?: string;
  className?: string;
}

export interface SettingsRadioOptionProps {
  /**
   * Compared with the group's value. The compiler sees a plain string here and does not check that
   * it belongs to the group's Value type.
   */
  value: string;
  label: string;
  description?: string;
  disabled?: boolean;
  className?: string;
}

export interface SettingsRadioCardProps extends SettingsRadioOptionProps {
  icon?: ReactNode;
  badge?: ReactNode;
  /** Only visible while the card is chosen. */
  expandedContent?: ReactNode;
  /** `selected`, `onClick` and `inCard` only have an effect outside a group. */
  selected?: boolean;
  onClick?: () => void;
  inCard?: boolean;
}

/**
 * Null means that there is no group above. A card then uses its own props, while an option throws.
 */
const RadioGroupContext = createContext<Choice<string> | null>(null);

export function SettingsRadioGroup<Value extends string>(props: Choice<Value> & { children: ReactNode }) {
  const { value, onValueChange, ...card } = props;
  return (
    <RadioGroupContext value={{ value, onValueChange }}>
      <SettingsCard role="radiogroup" {...card} />
    </RadioGroupContext>
  );
}

export function SettingsRadioCard(props: SettingsRadioCardProps) {
  const { value, label, description, icon, badge, disabled, expandedContent, inCard, className } = props;
  const group = use(RadioGroupContext);
  const isChosen = group ? group.value === value : (props.selected ?? false);
  const title = (
    <span className="flex items-center gap-2">
      {label}
      {badge}
    </span>
  );
  // The card surface is drawn here if neither a group nor an outer card provides one. The unfolded
  // content sits outside the button, so it can hold controls of its own. Its left padding lines up
  // with the label: 4 units of inset, 4 of radio circle and 3 of gap make the 11 of pl-11.
  return (
    <div className={cn(!group && !inCard && settingsUI.card, className)}>
      <RadioButton
        isChosen={isChosen}
        disabled={disabled}
        className="items-start"
        onClick={() => (group ? group.onValueChange(value) : props.onClick?.())}
      >
        <SettingsRowLabel label={title} description={description} className="min-w-0 flex-1" />
        {icon}
      </RadioButton>
      <AnimatedCollapsibleContent isOpen={isChosen && Boolean(expandedContent)}>
        <div className="pr-4 pb-3.5 pl-11">{expandedContent}</div>
      </AnimatedCollapsibleContent>
    </div>
  );
}

export function SettingsRadioOption({ value, label, description, ...props }: SettingsRadioOptionProps) {
  const group = use(RadioGroupContext);
  if (!group) throw new Error('SettingsRadioOption must be used within SettingsRadioGroup');
  return (
    <RadioButton isChosen={group.value === value} onClick={() => group.onValueChange(value)} {...props}>
      <span className="truncate text-sm">
        {label} {description && <span className="text-muted-foreground">· {description}</span>}
      </span>
    </RadioButton>
  );
}

export function RadioButton({
  isChosen,
  className,
  children,
  ...props
}: ComponentProps<'button'> & { isChosen: boolean }) {
  // The chosen state is a thick border around an empty middle: a 16px circle with 5px on both
  // sides leaves a dot of 6px. The other props are spread after the fixed attributes, so they win
  // over them.
  return (
    <button
      type="button"
      role="radio"
      aria-checked={isChosen}
      className={cn('flex w-full items-center gap-3', settingsUI.inset, settingsUI.pressable, className)}
      {...props}
    >
      <span
        className={cn(
          'my-0.5 size-4 shrink-0 rounded-full transition-all',
          isChosen ? 'border-5 border-foreground' : 'border border-foreground/30',
        )}
      />
      {children}
    </button>
  );
}
