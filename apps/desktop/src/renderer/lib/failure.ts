import { explainFailure } from '@zorva-agent/core/utils';
import { toast } from 'sonner';

/** Tells the user what did not work, and why. Many failures of one kind make one toast. */
export function reportFailure(title: string, error: unknown): void {
  console.error(title, error);
  toast.error(title, { id: title, description: explainFailure(error) });
}
