/*
 * Connects the dictation calls of windows to the functions that do the work, after zod has checked
 * their input. A complete recording goes through `transcribe` in a single call, while `feed` and
 * `finish` act on a stream named by its `id`. `transcribe`, `hold` and `listen` also pass on the
 * call's abort signal, so that the work can end with the call.
 */
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import { holdRecording } from './held-recordings.ts'
import { feedDictation, finishDictation, listenForDictation } from './live-dictation.ts'
import { microphoneAccess, openMicrophoneSettings, requestMicrophoneAccess } from './microphone.ts'
import { transcribeDictation } from './transcribe.ts'

/**
 * `transcribeDictation` sends this value as a request header, so spaces and line breaks are
 * refused here: "composer" passes, "my box" doesn't.
 */
const ofSurface = z.object({ surface: z.string().regex(/^[\w-]{1,40}$/) })
const ofStream = z.object({ id: z.string() })

/** Dictation: windows record, and the platform transcribes. */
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
    /** Marks a recording as in progress for as long as the window reads this. */
    hold: procedure
      .input(z.object({ tabId: z.string().optional() }))
      .handler(({ context, input, signal }) => holdRecording({ ...input, windowId: context.webContentsId }, signal)),
    listen: procedure.input(ofSurface).handler(({ input, signal }) => listenForDictation({ ...input, signal })),
  },
  feed: procedure
    .input(ofStream.extend({ audio: z.instanceof(Blob) }))
    .handler(async ({ input }) => feedDictation(input.id, new Uint8Array(await input.audio.arrayBuffer()))),
  finish: procedure.input(ofStream).handler(({ input }) => finishDictation(input.id)),
}
