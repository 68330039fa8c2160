/*
 * Lays out the playground and owns the state that its parts share: the selected entry, its current
 * values and the chosen variant. The left sidebar changes the selection, the right one changes the
 * values, and the preview between them draws the result. The selection and the visibility of the
 * right panel survive a reload; the values and the variant start afresh.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useState } from 'react';
import { PanelRightRounded } from '@/components/icons/panel-right-rounded.tsx';
import { ZorvaAgentsSymbol } from '@/components/icons/zorva-agents-symbol.tsx';
import { Button } from '@/components/ui/button.tsx';
import { type ComponentEntry, getCategories, getComponentById, type PropValues } from '../registry/index.ts';
import { ComponentPreview } from './component-preview.tsx';
import { startingValues } from './prop-values.ts';
import { Sidebar } from './sidebar.tsx';
import { ThemeToggle } from './theme-toggle.tsx';
import { VariantsSidebar } from './variants-sidebar.tsx';
import { STORED_PANEL, STORED_SELECTION, useStored } from './view-state.ts';

/**
 * `variant` is the name of the variant that the values came from, or null for default or edited
 * values.
 */
interface Settings {
  values: PropValues;
  variant: string | null;
}

const settingsOf = (entry?: ComponentEntry): Settings => ({
  values: entry ? startingValues(entry) : {},
  variant: null,
});

export function PlaygroundApp() {
  // Passed as an initializer, so the categories are collected on the first render only.
  const [categories] = useState(getCategories);
  const [selectedId, setSelectedId] = useStored(STORED_SELECTION);
  const [isPanelOpen, setIsPanelOpen] = useStored(STORED_PANEL);
  const entry = selectedId === null ? undefined : getComponentById(selectedId);
  const [{ values, variant }, setSettings] = useState(() => settingsOf(entry));
  // A stored id may belong to no entry. Clearing it during the render makes React render again at
  // once, and the check then fails because the id is null, so this cannot loop.
  if (selectedId !== null && !entry) setSelectedId(null);

  // Choosing the current entry again returns early, which keeps edited values. Otherwise the id
  // and the settings change in one update, so the new entry is not drawn with the values of the
  // old one.
  function select(id: string) {
    if (id === selectedId) return;
    setSelectedId(id);
    setSettings(settingsOf(getComponentById(id)));
  }

  const panelLabel = isPanelOpen ? 'Hide variants' : 'Show variants';
  // Choosing a variant replaces the whole set of values, so earlier edits are dropped. Editing a
  // value clears the variant's mark. The key on the right sidebar gives each entry new controls,
  // so text being typed does not carry over to a property of the same name.
  return (
    <div className="flex h-full flex-col bg-background">
      <header className="flex h-12 shrink-0 items-center gap-2 border-b px-4 select-none">
        <ZorvaAgentsSymbol className="size-5 text-accent" />
        <h1 className="mr-auto truncate text-sm font-semibold">Design System Playground</h1>
        <ThemeToggle />
        <Button
          variant="ghost"
          size="icon"
          title={panelLabel}
          aria-label={panelLabel}
          className={cn('size-8', isPanelOpen ? 'bg-foreground/7' : 'text-muted-foreground')}
          onClick={() => setIsPanelOpen(!isPanelOpen)}
        >
          <PanelRightRounded className="size-4" />
        </Button>
      </header>
      <div className="flex min-h-0 flex-1">
        <Sidebar categories={categories} selectedId={selectedId} onSelect={select} />
        {entry ? (
          <ComponentPreview component={entry} props={values} />
        ) : (
          <main className="m-auto text-sm text-muted-foreground">Select a component from the sidebar</main>
        )}
        {entry && isPanelOpen && (
          <VariantsSidebar
            key={entry.id}
            component={entry}
            selectedVariant={variant}
            onVariantSelect={(chosen) => setSettings({ values: startingValues(entry, chosen), variant: chosen.name })}
            props={values}
            onPropsChange={(changed) => setSettings({ values: changed, variant: null })}
          />
        )}
      </div>
    </div>
  );
}
