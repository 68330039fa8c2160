import { ListTodo } from 'lucide-react';

/** The header of a card that contains a plan. */
export function PlanStrip() {
  return (
    <div className="flex h-[36px] items-center gap-2 border-b bg-success/5 px-4 text-[13px] font-medium text-success-text select-none">
      <ListTodo className="size-[14px]" />
      Plan
    </div>
  );
}
