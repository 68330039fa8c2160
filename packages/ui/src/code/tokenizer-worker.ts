/*
 * Runs `tokenize` inside the worker and answers each request with one message, in order of
 * arrival.
 */
import { tokenize, type TokenRequest } from './tokenizer.ts';

addEventListener('message', ({ data }: MessageEvent<TokenRequest>) => postMessage(tokenize(data)));
