import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { holdRecording } from './held-recordings.ts'
import { feedDictation, finishDictation, listenForDictation } from './live-dictation.ts'
import { microphoneAccess, openMicrophoneSettings, requestMicrophoneAccess } from './microphone.ts'
import { transcribeDictation } from './transcribe.ts'

const ofSurface = z.object({ surface: z.string().regex(/^[\w-]{1,40}$/) })
const ofStream = z.object({ id: z.string() })

/** Speaking in place of typing: windows record, and what was said comes from the platform. */
export const dictation = {
  access: {
    status: procedure.handler(() => microphoneAccess()),
    request: procedure.handler(() => requestMicrophoneAccess()),
    openSettings: procedure.handler(() => openMicrophoneSettings()),
  },
  transcribe: procedure
    .input(ofSurface.extend({ audio: z.instanceof(Blob) }))
    .handler(({ input, signal }) => transcribeDictation({ ...input, signal })),
  live: {
    /** For as long as a window listens to it, something is being recorded there. */
    hold: procedure.handler(({ signal }) => holdRecording(signal)),
    listen: procedure.input(ofSurface).handler(({ input, signal }) => listenForDictation({ ...input, signal })),
  },
  feed: procedure
    .input(ofStream.extend({ audio: z.instanceof(Blob) }))
    .handler(async ({ input }) => feedDictation(input.id, new Uint8Array(await input.audio.arrayBuffer()))),
  finish: procedure.input(ofStream).handler(({ input }) => finishDictation(input.id)),
}
