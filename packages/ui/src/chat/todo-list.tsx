import { Ban, Circle, CircleCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import type { TodoItem } from '../tools/activity.ts';
import { Spinner } from '../ui/spinner.tsx';
import { ROW, ROW_ICON } from './activity-row.tsx';

const MARKS: Record<TodoItem['status'], ReactNode> = {
  pending: <Circle className={cn(ROW_ICON, 'text-foreground/30')} />,
  in_progress: <Spinner className="mx-px text-[10px]" />,
  completed: <CircleCheck className={cn(ROW_ICON, 'text-accent')} />,
  interrupted: <Ban className={ROW_ICON} />,
};

export function TodoListView({ todos }: { todos: TodoItem[] }) {
  if (todos.length === 0) return null;
  return (
    <div className="ml-[15px] border-l pt-2 pl-3">
      <div className={cn(ROW, 'text-[12px] font-medium')}>Todo List</div>
      <ul>
        {todos.map(({ content, activeForm, status }, index) => (
          <li key={index} className={ROW}>
            <span role="img" aria-label={status.replace('_', ' ')} className="flex">
              {MARKS[status]}
            </span>
            <span className={cn('truncate text-foreground/85', status === 'completed' && 'line-through opacity-50')}>
              {(status === 'in_progress' && activeForm) || content}
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}
