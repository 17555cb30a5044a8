/*
 * Answers window requests for captures with the PNG as stored or, for `size=thumb`, with a smaller
 * JPEG. The name is checked before a path is built from it, and every refusal or failure gives the
 * same 404. Thumbnails are remembered as promises, so requests that overlap share one rendering.
 */
import { readFile, stat } from 'node:fs/promises'
import type { OriginHandler } from '@tesselwick/desktop/types/origin.ts'
import { workspacePreferences } from '../../base/preferences.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { thesePictures } from '../../files/pictures/pictures.ts'
import { capturePath } from './capture-files.ts'
import { CAPTURE_NAME_PATTERN } from '../../base/captures-folder.ts'

/** Twice the displayed width. */
const THUMBNAIL_WIDTH = 640
/** Taller than any window. */
const TALLEST = 16_384

/** By name. Each belongs to the file's current version. */
const thumbnails = new Map<string, { modifiedAt: number; jpeg: Promise<Uint8Array> }>()

async function captureThumbnail(name: string): Promise<Uint8Array> {
  const file = capturePath(name)
  const { mtimeMs } = await stat(file)
  const known = thumbnails.get(name)
  // An edit replaces the file and a revert sets a new modification time, so either one leads to a
  // new rendering here.
  if (known?.modifiedAt === mtimeMs) return known.jpeg
  const jpeg = thesePictures.run('fit', { source: file, box: { width: THUMBNAIL_WIDTH, height: TALLEST } }).then(({ bytes }) => bytes)
  thumbnails.set(name, { modifiedAt: mtimeMs, jpeg })
  // Forgets a failed rendering so that the next request tries again. The returned promise still
  // rejects, which the host answers with 404.
  jpeg.catch(() => thumbnails.delete(name))
  return jpeg
}

export const isDeveloperModeOn = () => hasWorkspaceConfig() && workspacePreferences().get('developerMode')

/** Serves captures to windows. Outside developer mode there are none. */
export function createCapturesHost(isOn: () => boolean = isDeveloperModeOn): OriginHandler {
  return async ({ method, path: name, query }) => {
    if (method !== 'GET' || !isOn() || !CAPTURE_NAME_PATTERN.test(name)) return { status: 404 }
    try {
      return query.get('size') === 'thumb'
        ? { headers: { 'content-type': 'image/jpeg' }, body: await captureThumbnail(name) }
        : { headers: { 'content-type': 'image/png' }, body: await readFile(capturePath(name)) }
    } catch {
      return { status: 404 }
    }
  }
}
