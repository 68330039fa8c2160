/*
 * Builds the menu for a blank query: first the filters in force, then one submenu for statuses and
 * one for labels. Each row reads and changes its filter through the shared chips object, so a
 * filter that appears both at the top and in a submenu shows the same state in both places. Labels
 * with children become nested submenus by recursion.
 */
import type { LabelConfig } from '@zorva-agent/core';
import { findLabelById, flattenLabels } from '@zorva-agent/shared/labels';
import { useAtomValue } from 'jotai';
import { Check, Flag, Inbox, Tag } from 'lucide-react';
import { labelsAtom, statusConfigsAtom } from '@/atoms/workspace-data.ts';
import { Submenu } from '@/components/entities/menu-items.tsx';
import {
  DropdownMenuSub,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@/components/ui/styled-dropdown.tsx';
import { FilterRow, TargetLine } from './filter-row.tsx';
import { labelTarget, statusTarget, type Chips, type FilterTarget } from './use-chips.ts';

const SUBMENU_WIDTH = 'min-w-[180px]';

/** The content of the menu without a query: the active filters, and submenus with all statuses and labels. */
export function FilterTree({ chips }: { chips: Chips }) {
  const statuses = useAtomValue(statusConfigsAtom).map(statusTarget);
  const labels = useAtomValue(labelsAtom);
  // The filters store only ids. An id whose label no longer exists gives an empty array, which
  // flatMap drops, so it gets no row. The labels keep the order in which they were added to the
  // map.
  const chosenLabels = [...chips.filters.labels.keys()].flatMap((id) => findLabelById(labels, id) ?? []);
  // Pinned targets come first. They cannot appear again in the second part, because modeOf returns
  // undefined for them. The arrow functions around labelTarget keep map from passing the index as
  // the parent path.
  const inForce = [
    ...[...statuses, ...flattenLabels(labels).map((label) => labelTarget(label))].filter(chips.isPinned),
    ...[...statuses, ...chosenLabels.map((label) => labelTarget(label))].filter(chips.modeOf),
  ];
  // The key includes the kind, because a status and a label could have the same id.
  const row = (target: FilterTarget) => <FilterRow key={`${target.kind}:${target.id}`} chips={chips} target={target} />;
  return (
    <>
      {chips.isFlagPinned && (
        <StyledDropdownMenuItem disabled>
          <Flag />
          <span className="flex-1">フラグ付き</span>
          <Check />
        </StyledDropdownMenuItem>
      )}
      {inForce.map(row)}
      {(chips.isFlagPinned || inForce.length > 0) && <StyledDropdownMenuSeparator />}
      <Submenu icon={<Inbox />} name="ステータス" className={SUBMENU_WIDTH}>
        {statuses.map(row)}
      </Submenu>
      <Submenu icon={<Tag />} name="ラベル" className={SUBMENU_WIDTH}>
        {labels.length === 0 && <StyledDropdownMenuItem disabled>ラベルが設定されていません</StyledDropdownMenuItem>}
        <FilterLabelItems chips={chips} labels={labels} />
      </Submenu>
    </>
  );
}

function FilterLabelItems({ chips, labels }: { chips: Chips; labels: LabelConfig[] }) {
  return labels.map((label) => {
    const target = labelTarget(label);
    // A label without children is used directly as a row. For a label with children, the outer
    // entry only opens a submenu, so this row goes to the top of that submenu, where the label
    // itself can be filtered.
    const row = <FilterRow key={label.id} chips={chips} target={target} />;
    if (!label.children?.length) return row;
    const isChecked =
      chips.isPinned(target) || [label, ...label.children].some((one) => chips.modeOf(labelTarget(one)));
    return (
      <DropdownMenuSub key={label.id}>
        <StyledDropdownMenuSubTrigger>
          <TargetLine target={target}>{isChecked && <Check />}</TargetLine>
        </StyledDropdownMenuSubTrigger>
        <StyledDropdownMenuSubContent className={SUBMENU_WIDTH}>
          {row}
          <StyledDropdownMenuSeparator />
          <FilterLabelItems chips={chips} labels={label.children} />
        </StyledDropdownMenuSubContent>
      </DropdownMenuSub>
    );
  });
}
