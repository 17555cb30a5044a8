import path from 'node:path'
import { downloadsFolder } from '@tesselwick/desktop/system/downloads-folder.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { getExtension } from 'hono/utils/mime'
import { freePlaceIn } from '../../../browser-session/downloads/download-place.ts'
import { saveForPerson } from '../../../permissions/places/persons-place.ts'
import { askSite, thisWeb, type WebServices } from '../../../files/sites/ask-site.ts'
import { sanitizeFilename } from '../../../uploads/file-names.ts'
import { getMimeType } from '../../../uploads/mime-type.ts'
import { readUpTo } from '../../links/hosted-page.ts'

const MOST_BYTES_OF_SITE = 200 * 1024 * 1024
const SITE_TIMEOUT_MS = 60_000

type Saving = {
  system: Pick<System, 'chooseSavePath'>
  folder?: () => Promise<string>
  web?: WebServices
}

/**
 * Asks the person where to save a picture or video from a window, and saves it there. If the system has no file dialog, saves it in the
 * downloads folder. Media that the page can't read are given by their address.
 */
export async function saveMedia(
  { fileName, media }: { fileName: string; media: Blob | string },
  { folder = downloadsFolder, system, web = thisWeb }: Saving,
): Promise<'saved' | 'in-downloads' | 'canceled'> {
  const found = typeof media === 'string' ? await mediaOfSite(media, web) : media
  const name = mediaName(fileName, found.type)
  const chosen = await system.chooseSavePath({ fileName: name })
  if (chosen.ok && chosen.value === undefined) return 'canceled'
  const file = chosen.ok ? chosen.value! : await freePlaceIn(await folder(), name)
  await saveForPerson(file, new Uint8Array(await found.arrayBuffer()))
  return chosen.ok ? 'saved' : 'in-downloads'
}

async function mediaOfSite(address: string, web: WebServices): Promise<Blob> {
  const signal = AbortSignal.timeout(SITE_TIMEOUT_MS)
  const answer = await askSite(address, { headers: { accept: 'image/*,video/*' }, signal }, web)
  const bytes = answer?.ok && answer.body ? await readUpTo(answer.body, MOST_BYTES_OF_SITE) : undefined
  if (!bytes) throw new Error('The site doesn’t let it be downloaded')
  return new Blob([new Uint8Array(bytes)], { type: answer?.headers.get('content-type') ?? '' })
}

/** Returns the media's name with a matching extension. A document's preview, for example, is a picture. */
function mediaName(given: string, type: string): string {
  const name = sanitizeFilename(given || (type.startsWith('video/') ? 'Video' : 'Picture'))
  const ending = getExtension(type)
  return !ending || getMimeType(name) === type.split(';', 1)[0] ? name : `${path.parse(name).name}.${ending}`
}
