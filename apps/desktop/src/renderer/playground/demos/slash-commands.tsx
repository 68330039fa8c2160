/*
 * Demonstrates slash commands as a button menu, a static menu and an autocomplete list inside a
 * text field. Within the demo, all three read and toggle one list of active commands, so a command
 * picked in any of them is marked in the others and appears as a chip. The inline menu follows the
 * typed text and caret through useInlineMenu, while the button menu has its own open flag.
 */
import { Slash } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { InlineMenuList } from '@/components/input/menus/inline-menu-list.tsx';
import { slashMenu } from '@/components/input/menus/slash-menu.tsx';
import { useInlineMenu } from '@/components/input/menus/use-inline-menu.ts';
import { RichTextInput, type RichTextInputHandle } from '@/components/input/rich-text-input.tsx';
import { SlashCommandMenu } from '@/components/input/slash-command-menu.tsx';
import { DEFAULT_SLASH_COMMAND_GROUPS, type SlashCommandId } from '@/components/input/slash-commands.tsx';
import { Button } from '@/components/ui/button.tsx';

/**
 * Drops the grouping but keeps the order of groups and of the commands within them.
 */
const COMMANDS = DEFAULT_SLASH_COMMAND_GROUPS.flatMap(({ commands }) => commands);

/**
 * Holds the active ids for one component; each caller gets its own separate list.
 */
function useActiveCommands() {
  const [active, setActive] = useState<SlashCommandId[]>([]);
  // Adds a missing id at the end or removes one that is present, so the list keeps the order of
  // activation. From [a, b], toggling a gives [b], and toggling it again gives [b, a]. The updater
  // form makes two quick toggles build on each other.
  const toggle = (id: SlashCommandId) =>
    setActive((ids) => (ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id]));
  return [active, toggle] as const;
}

/**
 * Toggles on selection without closing, so several commands can be switched on in a row.
 */
export function SlashCommandMenuPlayground(props: { showFilter: boolean; filterPlaceholder: string }) {
  const [active, toggle] = useActiveCommands();
  return (
    <SlashCommandMenu
      {...props}
      commands={COMMANDS}
      activeCommands={active}
      onSelect={toggle}
      className="popover-styled w-[280px]"
    />
  );
}

export function SlashCommandDemo() {
  const [active, toggle] = useActiveCommands();
  const [text, setText] = useState('');
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  // Gives the inline menu access to the text field and lets choose return the focus to it.
  const field = useRef<RichTextInputHandle>(null);
  // Selection calls toggle directly, not choose, so it leaves the button menu's open flag alone.
  // Folder entries are kept out by the empty recentFolders list.
  const inline = useInlineMenu(field, [
    slashMenu({ activeCommands: active, recentFolders: [], homeDir: '', onSelectCommand: toggle, onSelectFolder() {} }),
  ]);

  // Closing the button menu removes its filter input, which may hold the focus. Moving the focus
  // to the text field lets the user type on at once.
  function choose(id: SlashCommandId) {
    toggle(id);
    setIsMenuOpen(false);
    field.current?.focus();
  }

  // Used by the button menu and the static menu alike, so a choice in the static one also closes
  // the button menu and focuses the text field.
  const menu = { commands: COMMANDS, activeCommands: active, onSelect: choose };
  // Shared by the Commands button and the small slash button under the text field. Either one
  // opens the same menu, which appears below the Commands button.
  const opener = { 'aria-expanded': isMenuOpen, onClick: () => setIsMenuOpen(!isMenuOpen) };
  // The chips look up each active id in COMMANDS, going through the ids first, so they follow the
  // order of activation and an id without a command yields no chip. In the text field, onChange
  // stores the text, while onInput also passes the caret, which the inline menu needs to find the
  // word being typed. Leaving the field closes that menu.
  return (
    <div className="flex h-full flex-col gap-4 overflow-y-auto p-6 text-sm">
      <div>
        <h3 className="font-semibold">Slash Command Menu Demo</h3>
        <p className="mt-1 text-xs text-muted-foreground">
          Type <code className="rounded-[4px] bg-foreground/5 px-1">/</code> to trigger inline autocomplete, or click
          the button to open the menu. Active commands show a checkmark.
        </p>
      </div>
      {active.length > 0 && (
        <div className="flex flex-wrap items-center gap-2">
          <span className="text-xs text-muted-foreground">Active:</span>
          {active
            .flatMap((id) => COMMANDS.filter((command) => command.id === id))
            .map(({ id, icon, label }) => (
              <Button
                key={id}
                size="sm"
                variant="secondary"
                className="h-6 rounded-full text-xs"
                onClick={() => toggle(id)}
              >
                {icon} {label} ×
              </Button>
            ))}
        </div>
      )}
      <div className="grid flex-1 grid-cols-2 gap-6">
        <Labelled label="Button Menu (with filter input)">
          <Button size="sm" variant="outline" {...opener}>
            <Slash className="size-3.5" />
            Commands
          </Button>
          {isMenuOpen && <SlashCommandMenu {...menu} showFilter className="popover-styled mt-2 w-[240px]" />}
        </Labelled>
        <Labelled label="Static Menu (no filter)">
          <SlashCommandMenu {...menu} className="popover-styled w-full" />
        </Labelled>
      </div>
      <Labelled label="Inline Autocomplete (type / in the textarea)">
        <div className="rounded-[12px] bg-background shadow-middle">
          {inline.open && <InlineMenuList {...inline.open} />}
          <RichTextInput
            ref={field}
            aria-label="Message"
            {...inline.fieldProps}
            value={text}
            onChange={setText}
            onInput={({ value, caret }) => inline.handleEdit(value, caret)}
            onKeyDown={inline.handleKeyDown}
            onBlur={inline.close}
            placeholder="Type / to see commands..."
            className="min-h-[80px] px-4 py-3"
          />
          <div className="flex items-center gap-2 border-t border-border/50 p-2 text-xs text-muted-foreground">
            <Button size="icon" variant="ghost" className="size-7" aria-label="Show commands" {...opener}>
              <Slash className="size-3.5" />
            </Button>
            {inline.open ? `Filtering: "${inline.open.query}"` : 'Type / to trigger'}
          </div>
        </div>
      </Labelled>
    </div>
  );
}

/**
 * Puts a caption above a demo. The caption is a plain paragraph and isn't tied to a control, which
 * is why the text field carries its own aria-label.
 */
function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div>
      <p className="mb-2 text-xs font-medium text-muted-foreground">{label}</p>
      {children}
    </div>
  );
}
