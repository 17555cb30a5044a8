import type { Stats } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import type { OriginAnswer, OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { COMPUTER_FILE_REFUSAL_HEADER } from '../../src/shared/app-files.ts'
import { getMimeType } from '../projects/uploads/mime-type.ts'
import { readRefusalOf } from './disk/refusals.ts'
import { hostPathOfUrlPath, isRefusedFile, type ViewRule } from './view-rule.ts'

/** A year: the address of a file names the state that it is in. */
export const IMMUTABLE_CACHE_SECONDS = 31_536_000
const NOT_FOUND: OriginAnswer = { status: 404 }
/** What can hold scripts. */
const PAGE = /\b(?:html|xml)\b/

/** Answers the windows' requests for files of this computer, all but those that are the app's own data. */
export function createComputerFileHost(viewRule: () => ViewRule): OriginHandler {
  return async ({ method, path, query }) => {
    if (method !== 'GET' && method !== 'HEAD') return NOT_FOUND
    const rule = viewRule()
    const hostPath = hostPathOfUrlPath(`/${path}`, rule)
    if (hostPath === undefined) return NOT_FOUND
    if (isRefusedFile(hostPath, rule)) return { status: 403 }
    // The app keeps no pictures of files yet.
    if (query.has('storyboard') || query.has('thumbnail')) return NOT_FOUND
    try {
      // Looked at first: to open a pipe would wait for who writes into it.
      const found = await stat(hostPath)
      return found.isFile() ? await answerFile(hostPath, found, query.get('version')) : NOT_FOUND
    } catch (error) {
      const refusal = readRefusalOf(error)
      return refusal ? { status: 403, headers: { [COMPUTER_FILE_REFUSAL_HEADER]: refusal } } : NOT_FOUND
    }
  }
}

async function answerFile(hostPath: string, { mtime, mtimeMs, size }: Stats, version: string | null): Promise<OriginAnswer> {
  const file = await open(hostPath)
  const type = getMimeType(hostPath)
  return {
    size,
    headers: {
      'cache-control': version === String(mtimeMs) ? `public, max-age=${IMMUTABLE_CACHE_SECONDS}, immutable` : 'no-store',
      'content-type': type,
      'last-modified': mtime.toUTCString(),
      'x-content-type-options': 'nosniff',
      // Somebody's page is none of the app's, even if it were opened at this address.
      ...(PAGE.test(type) && { 'content-security-policy': 'sandbox' }),
    },
    read: (start, end) => file.createReadStream({ autoClose: false, start, end: end - 1 }),
    done: () => void file.close(),
  }
}
