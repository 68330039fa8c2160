/*
 * Shows the variants of an entry and a control for each of its declared properties. It keeps no
 * state: a click on a variant passes that variant to the parent, and an edit passes a complete new
 * set of values, which come back as `props`.
 */
import type { ReactNode } from 'react';
import type { ComponentEntry, ComponentVariant, PropValues } from '../registry/types.ts';
import { PropControl } from './prop-control.tsx';

/**
 * `selectedVariant` is matched by name, so the names must be unique within an entry. Null marks
 * none of them.
 */
interface VariantsSidebarProps {
  component: ComponentEntry;
  selectedVariant: string | null;
  onVariantSelect(variant: ComponentVariant): void;
  props: PropValues;
  onPropsChange(values: PropValues): void;
}

export function VariantsSidebar({
  component,
  selectedVariant,
  onVariantSelect,
  props,
  onPropsChange,
}: VariantsSidebarProps) {
  const { variants = [], props: definitions } = component;
  // An edit copies the other values, including those that have no control. If a variant gave `{
  // word: 'a', sample: 'own' }` and the word becomes `b`, the parent gets `{ word: 'b', sample:
  // 'own' }`. Sending the changed property alone would lose `sample`. A section without content is
  // left out together with its heading, and the notice appears only if both are empty.
  return (
    <aside aria-label="Variants and props" className="w-[288px] shrink-0 space-y-6 overflow-y-auto border-l p-4">
      {variants.length > 0 && (
        <Section title="Variants">
          <div className="-mx-2 space-y-px">
            {variants.map((variant) => (
              <button
                key={variant.name}
                type="button"
                data-variant-name={variant.name}
                data-is-empty={variant.isEmpty}
                aria-pressed={variant.name === selectedVariant}
                className="focus-ring block w-full rounded-[6px] px-2 py-1.5 text-left text-sm hover:bg-foreground/4 aria-pressed:bg-foreground/8"
                onClick={() => onVariantSelect(variant)}
              >
                {variant.name}
                <span className="line-clamp-2 text-xs text-muted-foreground">{variant.description}</span>
              </button>
            ))}
          </div>
        </Section>
      )}
      {definitions.length > 0 && (
        <Section title="Props">
          <div className="space-y-4">
            {definitions.map((definition) => (
              <PropControl
                key={definition.name}
                definition={definition}
                value={props[definition.name]}
                onChange={(value) => onPropsChange({ ...props, [definition.name]: value })}
              />
            ))}
          </div>
        </Section>
      )}
      {variants.length + definitions.length === 0 && (
        <p className="text-sm text-muted-foreground italic">No variants or props defined.</p>
      )}
    </aside>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h3 className="mb-2 text-[11px] font-medium tracking-wider text-muted-foreground uppercase">{title}</h3>
      {children}
    </section>
  );
}
