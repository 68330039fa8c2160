export * from '@zorva-agent/ui/ui/styled-dropdown.tsx';
