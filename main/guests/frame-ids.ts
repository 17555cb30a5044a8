import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { z } from 'zod'

type Frames = { frame: { id: string }; childFrames?: Frames[] | undefined }
const FramesSchema: z.ZodType<Frames> = z.object({
  frame: z.object({ id: z.string() }),
  get childFrames() {
    return z.array(FramesSchema).optional()
  },
})
const TreeSchema = z.object({ frameTree: FramesSchema }).transform(({ frameTree }) => idsIn(frameTree))
const idsIn = ({ childFrames = [], frame }: Frames): string[] => [frame.id, ...childFrames.flatMap(idsIn)]

/** The ids of a page's frames, its own first. `part`: a frame of another site, which has a process of its own. */
export const frameIdsOf = async (guest: Guest, part?: string): Promise<string[]> =>
  TreeSchema.parse(await guest.command('Page.getFrameTree', {}, part))
