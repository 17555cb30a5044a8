/*
 * Asks ffprobe for a file's streams and duration and reduces the answer to its shape and length.
 * `probeMedia` looks at the file first, answers from memory if it knows this version, and
 * otherwise runs ffprobe and passes the output to `probeOf`, which only parses and so needs no
 * film. The memory belongs to one `createMediaProbe` call.
 */
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { fileVersionOf } from '../../../src/shared/app-files.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { READS_MEDIA_ONLY, type mediaPrograms, type MediaServices } from './programs.ts'

export type MediaProbe = {
  /** Whether there is a moving picture, and not only a cover. */
  picture: boolean
  /** The width as shown. Phones store upright films on their side. */
  width?: number
  height?: number
  durationSeconds?: number
}

const TIMEOUT_MS = 15_000
const KEPT = 500

const ENTRIES = 'stream=codec_type,width,height:stream_disposition=attached_pic:stream_side_data=rotation:format=duration'

const ProbeSchema = z.object({
  streams: z.array(
    z.object({
      codec_type: z.string().optional(),
      width: z.number().optional(),
      height: z.number().optional(),
      disposition: z.object({ attached_pic: z.number().optional() }).optional(),
      side_data_list: z.array(z.object({ rotation: z.number().optional() })).optional(),
    }),
  ),
  format: z.object({ duration: z.string().optional() }).optional(),
})

/** Reads what a film or sound file contains; null for other files. Rejects if the file is missing. */
export function createMediaProbe({
  disk,
  programs,
  run,
}: Pick<MediaServices, 'disk' | 'run'> & { programs: ReturnType<typeof mediaPrograms> }) {
  const known = new Map<string, MediaProbe>()
  return async function probeMedia(hostPath: string, signal?: AbortSignal): Promise<MediaProbe | null> {
    const file = await disk.look('regularFile', { at: hostPath })
    if (!file) return null
    // A changed file has a new version and is examined again. No path contains a zero byte, so
    // path and version can't run into each other.
    const key = `${hostPath}\0${fileVersionOf(file)}`
    const remembered = known.get(key)
    if (remembered) return remembered
    const ffprobe = await programs('ffprobe')
    if (!ffprobe) return null
    const args = ['-v', 'error', ...READS_MEDIA_ONLY, '-show_entries', ENTRIES, '-of', 'json', hostPath]
    const { code, stdout } = await run(ffprobe, args, { timeoutMs: TIMEOUT_MS, inBackground: true, ...(signal && { signal }) })
    const probe = code === 0 ? probeOf(stdout) : null
    // A timeout or an abort ends here too. Null isn't remembered, so the next call tries again.
    if (!probe) return null
    keepLatest(known, key, probe, KEPT)
    return probe
  }
}

/** Parses the output of ffprobe; null if it is something else. */
export function probeOf(stdout: string): MediaProbe | null {
  const { data } = ProbeSchema.safeParse(jsonOf(stdout))
  if (!data) return null
  const stream = data.streams.find(({ codec_type, disposition }) => codec_type === 'video' && disposition?.attached_pic !== 1)
  const rotation = stream?.side_data_list?.find((side) => side.rotation !== undefined)?.rotation ?? 0
  // An odd number of quarter turns swaps the sides: -90 degrees give 1, so they swap, while 180
  // give 2, so they stay.
  const isTurned = Math.abs(Math.round(rotation / 90)) % 2 === 1
  const [width, height] = isTurned ? [stream?.height, stream?.width] : [stream?.width, stream?.height]
  // A missing duration or `N/A` becomes NaN, which the check below leaves out.
  const durationSeconds = Number(data.format?.duration)
  return {
    picture: stream !== undefined,
    ...(width && { width }),
    ...(height && { height }),
    ...(Number.isFinite(durationSeconds) && durationSeconds > 0 && { durationSeconds }),
  }
}
