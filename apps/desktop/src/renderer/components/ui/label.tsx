/*
 * A label on Radix's primitive that fades when its peer control or the group around it is
 * disabled.
 */
import { Label as Primitive } from 'radix-ui';
import { styled } from './styled.tsx';

export const Label = styled(Primitive.Root, 'label', [
  'flex items-center gap-2 text-sm leading-none font-medium select-none peer-disabled:cursor-not-allowed peer-disabled:opacity-50',
  'group-data-[disabled=true]:pointer-events-none group-data-[disabled=true]:opacity-50',
]);
