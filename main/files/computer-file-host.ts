import type { OriginAnswer, OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { openToRead } from '@tesselwick/workspace/lib/files/own-file.ts'
import { COMPUTER_FILE_REFUSAL_HEADER, fileVersionOf } from '../../src/shared/app-files.ts'
import { getMimeType } from '../uploads/mime-type.ts'
import type { Disk } from './disk/disk.ts'
import type { Found } from './disk/looks.ts'
import { readRefusalOf } from './disk/refusals.ts'
import { resolveThroughAliases } from './folders/aliases.ts'
import { folderServices } from './folders/services.ts'
import { noPreviews, type FilePreviews } from './scheme/file-previews.ts'
import { hostPathOfUrlPath, isRefusedByName, type ViewRule } from './view-rule.ts'

/** A year. The address of a file changes with its contents. */
export const IMMUTABLE_CACHE_SECONDS = 31_536_000
const NOT_FOUND: OriginAnswer = { status: 404 }
const FOLDER: OriginAnswer = { status: 404, headers: { [COMPUTER_FILE_REFUSAL_HEADER]: 'folder' } }
/** Used for the app's own data, without giving a reason. */
const REFUSED: OriginAnswer = { status: 403 }
/** Types that can hold scripts. */
const PAGE = /\b(?:html|xml)\b/

type ComputerFileServices = {
  /** Checks every file first, so that a pipe or a missing disk can't block other requests. */
  disk: Disk
  viewRule: () => ViewRule
  previews?: FilePreviews
}

/** Serves files of this computer to the windows, except for the app's own data. */
export function createComputerFileHost(services: ComputerFileServices): OriginHandler {
  const { disk, previews = noPreviews, viewRule } = services

  async function answer(asked: string, query: URLSearchParams, signal: AbortSignal): Promise<OriginAnswer> {
    const rule = viewRule()
    if (isRefusedByName(asked, rule)) return REFUSED
    const hostPath = await resolveThroughAliases(asked, folderServices({ disk, viewRule }))
    if (isRefusedByName(await disk.look('realPath', { at: hostPath }), rule)) return REFUSED
    const preview = (['storyboard', 'thumbnail'] as const).find((kind) => query.has(kind))
    if (preview) return previews[preview]({ hostPath, query, signal })
    if (await disk.look('regularFile', { at: hostPath })) return answerFile(hostPath, query.get('version'))
    return (await disk.look('examine', { at: hostPath })).kind === 'folder' ? FOLDER : NOT_FOUND
  }

  return async ({ method, path, query, signal }) => {
    const asked = method === 'GET' || method === 'HEAD' ? hostPathOfUrlPath(`/${path}`, viewRule()) : undefined
    if (asked === undefined) return NOT_FOUND
    try {
      return await answer(asked, query, signal)
    } catch (error) {
      const refusal = readRefusalOf(error)
      return refusal ? { status: 403, headers: { [COMPUTER_FILE_REFUSAL_HEADER]: refusal } } : NOT_FOUND
    }
  }
}

/** Whether the address of a file names it as it is now, so that the answer may be kept for good. */
export const isVersionOf = (
  version: string | null,
  file: Pick<Found, 'changedAt' | 'modifiedAt' | 'size'> & Partial<Pick<Found, 'kind'>>,
) => version === fileVersionOf(file) || version === String(file.modifiedAt)

async function answerFile(hostPath: string, version: string | null): Promise<OriginAnswer> {
  const file = await openToRead(hostPath)
  const { ctimeMs, mtime, mtimeMs, size } = await file.stat()
  const isNow = isVersionOf(version, { changedAt: ctimeMs, modifiedAt: mtimeMs, size })
  const type = getMimeType(hostPath)
  return {
    size,
    headers: {
      'cache-control': isNow ? `public, max-age=${IMMUTABLE_CACHE_SECONDS}, immutable` : 'no-store',
      'content-type': type,
      'last-modified': mtime.toUTCString(),
      'x-content-type-options': 'nosniff',
      // The page is a stranger's. If it were opened at this address, it must not act as a part of the app.
      ...(PAGE.test(type) && { 'content-security-policy': 'sandbox' }),
    },
    read: (start, end) => file.createReadStream({ autoClose: false, start, end: end - 1 }),
    done: () => void file.close(),
  }
}
