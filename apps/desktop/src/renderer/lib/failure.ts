import { explainFailure } from '@zorva-agent/core/utils';
import { toast } from 'sonner';

/** Shows a toast with the failure and its reason. Failures with the same title share one toast. */
export function reportFailure(title: string, error: unknown): void {
  console.error(title, error);
  toast.error(title, { id: title, description: explainFailure(error) });
}
