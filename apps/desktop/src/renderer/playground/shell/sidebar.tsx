/*
 * Lists the entries by category in groups that can be folded. Which groups are open is stored in
 * the browser, whereas the selected entry belongs to the parent and changes through `onSelect`.
 */
import { toggled } from '@zorva-agent/ui/lib/sets.ts';
import { ChevronRight } from 'lucide-react';
import type { CategoryGroup } from '../registry/types.ts';
import { STORED_GROUPS, useStored } from './view-state.ts';

interface SidebarProps {
  categories: CategoryGroup[];
  selectedId: string | null;
  onSelect(id: string): void;
}

export function Sidebar({ categories, selectedId, onSelect }: SidebarProps) {
  // Holds the names of the open groups, so with nothing stored all groups start closed. As the
  // names are the keys, two categories with the same name would open and close together.
  const [expanded, setExpanded] = useStored(STORED_GROUPS);
  // The entries of a closed group are not rendered at all, so the selected entry can be out of
  // sight. The number beside the name still tells how many there are.
  return (
    <nav aria-label="Components" className="w-[224px] shrink-0 overflow-y-auto border-r p-2 select-none">
      {categories.map(({ name, components }) => (
        <div key={name}>
          <button
            type="button"
            aria-expanded={expanded.has(name)}
            className="group focus-ring flex h-7 w-full items-center gap-1.5 rounded-[6px] px-1.5 text-[11px] font-medium tracking-wider text-muted-foreground uppercase hover:text-foreground"
            onClick={() => setExpanded((names) => toggled(names, name))}
          >
            <ChevronRight className="size-3 transition-transform group-aria-expanded:rotate-90" />
            {name}
            <span className="ml-auto tabular-nums">{components.length}</span>
          </button>
          {expanded.has(name) && (
            <div className="mb-2 space-y-px">
              {components.map((entry) => (
                <button
                  key={entry.id}
                  type="button"
                  data-entry={entry.id}
                  aria-current={entry.id === selectedId}
                  className="focus-ring block w-full rounded-[6px] py-1 pr-2 pl-6 text-left text-sm text-foreground/75 hover:bg-foreground/4 aria-[current=true]:bg-foreground/8 aria-[current=true]:text-foreground"
                  onClick={() => onSelect(entry.id)}
                >
                  {entry.name}
                </button>
              ))}
            </div>
          )}
        </div>
      ))}
    </nav>
  );
}
