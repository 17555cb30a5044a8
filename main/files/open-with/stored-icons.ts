import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { APP_PROTOCOL, FILE_OPEN_ICON_HOST } from '../../../src/shared/app-files.ts'
import { mkdir, readFile } from '../../base/files/own-data.ts'
import { IMMUTABLE_CACHE_SECONDS } from '../computer-file-host.ts'

const ICON_FILENAME_PATTERN = /^[\da-f]{64}\.(png|svg)$/
const TYPES = { png: 'image/png', svg: 'image/svg+xml' }

/** Stores a program's icon under a hash of its content, so that each is kept only once. Returns its address; null if it can't be stored. */
export async function storeIcon(picture: Uint8Array, extension: keyof typeof TYPES, iconDirectory: string): Promise<string | null> {
  const name = `${createHash('sha256').update(picture).digest('hex')}.${extension}`
  const file = path.join(iconDirectory, name)
  try {
    await inTurn(file, async () => {
      if (existsSync(file)) return
      await mkdir(iconDirectory, { recursive: true })
      await replaceOwnFile(file, picture, { flush: false })
    })
    return `${APP_PROTOCOL}://${FILE_OPEN_ICON_HOST}/${name}`
  } catch {
    // The disk may be full. The program then has no icon.
    return null
  }
}

/** Serves programs' icons to the windows. */
export const createFileOpenIconHost =
  (iconDirectory: () => string): OriginHandler =>
  async ({ method, path: name }) => {
    const [, extension] = ICON_FILENAME_PATTERN.exec(name) ?? []
    if (method !== 'GET' || !extension) return { status: 404 }
    try {
      const body = await readFile(path.join(iconDirectory(), name))
      return { headers: { ...HEADERS, 'content-type': TYPES[extension as keyof typeof TYPES] }, body }
    } catch {
      return { status: 404 }
    }
  }

const HEADERS = {
  'cache-control': `public, max-age=${IMMUTABLE_CACHE_SECONDS}, immutable`,
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
  'x-content-type-options': 'nosniff',
}
