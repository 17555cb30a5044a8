import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { Disk } from '../disk/disk.ts'

export type MediaServices = {
  disk: Disk
  run: RunProgram
  findProgram: (name: MediaProgram) => Promise<string | undefined>
  logger: Pick<Logger, 'info' | 'warn'>
}
type MediaProgram = 'ffmpeg' | 'ffprobe'

/** Looks for the programs at each call, since the person may install them at any moment. Logs a missing program only once. */
export function mediaPrograms({ findProgram, logger }: Pick<MediaServices, 'findProgram' | 'logger'>) {
  const told = new Set<MediaProgram>()
  return async (name: MediaProgram): Promise<string | undefined> => {
    const found = await findProgram(name)
    if (!found && !told.has(name)) logger.warn(`This computer has no ${name}: films get no previews, and their length stays unknown`)
    if (!found) told.add(name)
    return found
  }
}

/**
 * The formats to accept. Without this list the programs also read playlists, which can name other files and addresses. A playlist posing as
 * a film would have them opened.
 */
export const READS_MEDIA_ONLY = [
  '-format_whitelist',
  `mov,matroska,webm,avi,mpegts,mpeg,mpegvideo,m4v,h264,hevc,ivf,flv,asf,ogg,rm,mxf,dv,nut,wtv,wav,w64,mp3,flac,aac,ac3,aiff,amr,caf,au,
  ape,wv,tta`.replaceAll(/\s/g, ''),
]
