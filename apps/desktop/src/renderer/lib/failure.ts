import { toast } from 'sonner';

export function reasonOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}

/** Tells the user what did not work, and why. Many failures of one kind make one toast. */
export function reportFailure(title: string, error: unknown): void {
  console.error(title, error);
  toast.error(title, { id: title, description: reasonOf(error) });
}
