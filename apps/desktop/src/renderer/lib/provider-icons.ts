import anthropic from '@/assets/provider-icons/claude.svg';
import copilot from '@/assets/provider-icons/copilot.svg';
import ollama from '@/assets/provider-icons/ollama.svg';
import openai from '@/assets/provider-icons/openai.svg';
import openrouter from '@/assets/provider-icons/openrouter.svg';
import vercel from '@/assets/provider-icons/vercel.svg';

/**
 * The providers of model connections. If several entries match a connection's address, the first one is used. A gateway
 * is a service that offers the models of other providers. A connection to a gateway is shown with the name of the
 * gateway, not of the provider.
 */
const providers = [
  { key: 'openrouter', name: 'OpenRouter', icon: openrouter, address: /openrouter\.ai/i, isGateway: true },
  { key: 'ollama', name: 'Ollama', icon: ollama, address: /ollama/i, isGateway: true },
  { key: 'anthropic', name: 'Anthropic', icon: anthropic, address: /api\.anthropic\.com/i },
  { key: 'openai', name: 'OpenAI', icon: openai, address: /api\.openai\.com/i },
  { key: 'vercel', name: 'Vercel', icon: vercel, address: /v0\.dev|vercel/i, isGateway: true },
  { key: 'copilot', name: 'GitHub Copilot', icon: copilot },
];

export function getProviderIcon(providerType: string, baseUrl?: string | null): string | null {
  const own = providerOfType(providerType);
  if (own && !providerType.endsWith('_compat')) return own.icon;
  return (providers.find(({ address }) => address?.test(baseUrl ?? '')) ?? own)?.icon ?? null;
}

export function getProviderDisplayName(providerType: string, baseUrl?: string | null): string {
  const gateway = providers.find(({ address, isGateway }) => isGateway && address?.test(baseUrl ?? ''));
  return (gateway ?? providerOfType(providerType))?.name ?? providerType;
}

function providerOfType(providerType: string) {
  return providers.find(({ key }) => key === providerType.replace(/_compat$/, ''));
}
