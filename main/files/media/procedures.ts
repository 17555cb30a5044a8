import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { createMediaProbe } from './probe.ts'
import type { createStoryboards } from './storyboards.ts'

type MediaWork = { probeMedia: ReturnType<typeof createMediaProbe> } & Pick<ReturnType<typeof createStoryboards>, 'videoStoryboard'>

const ofPath = procedure.input(z.object({ path: z.string() }))
const unknown = () => null

/** What windows ask about films and sounds, under `files`. Null where nothing is known. */
export const createMediaProcedures = ({ probeMedia, videoStoryboard }: MediaWork) => ({
  probeMedia: ofPath.handler(({ input: { path }, signal }) => probeMedia(path, signal).catch(unknown)),
  /** How the frames lie on the film's sheet. Makes the sheet first if there is none. */
  storyboard: ofPath.handler(({ input: { path }, signal }) => videoStoryboard(path, signal).catch(unknown)),
})
