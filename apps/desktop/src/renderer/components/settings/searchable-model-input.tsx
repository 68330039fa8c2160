/*
 * Combines a free text field with a button that opens a searchable list of models. Typed text and
 * chosen ids both go through `onChange`, and leaving the field or choosing from the list calls
 * `onBlur`. The list is mounted only while it is open and there are models, so each opening starts
 * with an empty search.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { Input } from '@/components/ui/input.tsx';
import { Popover, PopoverTrigger } from '@/components/ui/popover.tsx';
import { OptionList } from './option-list.tsx';

export interface ModelOption {
  id: string;
  /**
   * If it is missing or empty, the list shows the id instead.
   */
  name?: string;
}

export interface SearchableModelInputProps {
  value: string;
  onChange: (value: string) => void;
  /** Also called after the user has chosen a model from the list. The caller should save then. */
  onBlur?: () => void;
  placeholder?: string;
  models: readonly ModelOption[];
  /**
   * Shows a spinner and disables the button, so no second fetch can start from it.
   */
  isLoading?: boolean;
  /** This function must report its own errors. */
  onFetchModels?: () => void | Promise<void>;
  fetchDisabled?: boolean;
  className?: string;
}

/** A text field for any model id, with a list of known models. */
export function SearchableModelInput(props: SearchableModelInputProps) {
  const { value, onChange, onBlur, models, isLoading, onFetchModels, fetchDisabled, className } = props;
  const { placeholder = 'e.g., anthropic/claude-3.5-sonnet' } = props;
  const [isOpen, setOpen] = useState(false);

  async function fetchAndOpen() {
    // Without a fetch function, the popover trigger opens and closes the list on its own.
    if (!onFetchModels) return;
    await onFetchModels();
    // Reached only if the fetch did not reject. If there are still no models, the open state draws
    // nothing.
    setOpen(true);
  }

  // `onChange` must come before `onBlur`, because the caller saves in `onBlur` and needs the new
  // id by then.
  function choose(id: string) {
    onChange(id);
    setOpen(false);
    onBlur?.();
  }

  return (
    <div className={cn('relative w-full', className)}>
      <Input
        value={value}
        placeholder={placeholder}
        onChange={(event) => onChange(event.target.value)}
        onBlur={() => onBlur?.()}
        className="pr-11"
      />
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild disabled={fetchDisabled || isLoading} onClick={fetchAndOpen}>
          <Button variant="outline" size="sm" aria-label="モデル一覧" className="absolute top-1 right-1 size-7 p-0">
            {isLoading ? <Spinner /> : '▼'}
          </Button>
        </PopoverTrigger>
        {isOpen && models.length > 0 && (
          <OptionList
            label="モデル一覧"
            value={value}
            options={models.map(({ id, name }) => ({ value: id, label: name || id }))}
            onChoose={choose}
            searchPlaceholder="Search models..."
            emptyText="No models found"
            width={280}
          />
        )}
      </Popover>
    </div>
  );
}
