import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import { networkReasonOf } from '@zorva-agent/shared/auth';
import { AwsClient } from 'aws4fetch';
import { fileAddress } from '../../src/main/updates/manifest.ts';
import { checkAddress } from './signing.ts';
import { type Environment, Refusal } from './steps.ts';

const VARIABLES = [
  'S3_VERSIONS_BUCKET_ENDPOINT',
  'S3_VERSIONS_BUCKET_ACCESS_KEY_ID',
  'S3_VERSIONS_BUCKET_SECRET_ACCESS_KEY',
];

export interface Store {
  address: string;
  /** Uploads a file. In the store, the file is called `name`, or has its own name if `name` is missing. */
  upload(file: string, name?: string): Promise<void>;
}

export function openStore(env: Environment): Store {
  const [address, accessKeyId, secretAccessKey] = VARIABLES.map((name) => env[name]);
  if (!address || !accessKeyId || !secretAccessKey) {
    const lines = [
      'ERROR: Missing S3 credentials. Set these environment variables:',
      ...VARIABLES.map((name) => `  ${name}`),
    ];
    throw new Refusal([...lines, '', 'You can add them to .env or export them directly.'].join('\n'));
  }
  checkAddress('S3_VERSIONS_BUCKET_ENDPOINT', address);
  const client = new AwsClient({ accessKeyId, secretAccessKey, service: 's3' });
  return {
    address,
    async upload(file, name = basename(file)) {
      console.log(`Uploading ${name}...`);
      // A new manifest replaces the old one under the same name, so web caches must not keep it.
      const headers = name.endsWith('.json') ? { 'cache-control': 'no-cache' } : undefined;
      // Signs only the headers. To sign the content too, the whole file would have to be read before sending.
      const signed = await client.sign(fileAddress(address, name).href, { method: 'PUT', headers });
      const request = {
        method: 'PUT',
        headers: signed.headers,
        body: await openAsBlob(file),
        redirect: 'error',
      } as const;
      const response = await fetch(signed.url, request).catch((error: unknown) => {
        throw new Refusal(`ERROR: Failed to upload ${name}: ${networkReasonOf(error)}`);
      });
      await response.body?.cancel();
      if (!response.ok) throw new Refusal(`ERROR: Failed to upload ${name}: the store answers ${response.status}`);
    },
  };
}
