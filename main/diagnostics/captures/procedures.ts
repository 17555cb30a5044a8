/*
 * Connects windows to the capture functions: each procedure validates its input and passes it on.
 * Deleting takes two steps, since `trash` only sets a capture aside, so that `restore` can undo
 * it, and `finishTrash` later hands it to the system's trash. `list` passes `trashItem` along too,
 * which starts a sweep of captures whose `finishTrash` never came.
 */
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { z } from 'zod'
import { CaptureContextSchema } from '../../../src/shared/captures.ts'
import { procedure } from '../../base/procedures.ts'
import { captureAgentNote } from './capture-words.ts'
import { finishTrash, listCaptures, restoreCapture, revertCapture, saveCaptureEdit, setCaptureAside, takeCapture } from './captures.ts'

const NameSchema = z.object({ name: z.string() })

/** The procedures by which windows manage captures of themselves in developer mode. */
export const captureProcedures = ({ windows }: { windows: () => AppWindow[] }) => ({
  take: procedure.input(CaptureContextSchema).handler(({ context, input }) => {
    // The window is found by the id of the caller, not by anything in the input, so a window can
    // only take a picture of itself.
    const window = windows().find(({ id }) => id === context.webContentsId)
    if (!window) throw new Error('Only a window can be captured')
    return takeCapture(window, input)
  }),
  list: procedure.handler(({ context }) => listCaptures(context.workspaceConfig.trashItem)),
  saveEdit: procedure
    .input(NameSchema.extend({ data: z.instanceof(Blob) }))
    .handler(async ({ input: { data, name } }) => saveCaptureEdit(name, new Uint8Array(await data.arrayBuffer()))),
  revert: procedure.input(NameSchema).handler(({ input }) => revertCapture(input.name)),
  agentNote: procedure.input(NameSchema).handler(({ input }) => captureAgentNote(input.name)),
  trash: procedure.input(NameSchema).handler(({ input }) => setCaptureAside(input.name)),
  restore: procedure.input(NameSchema).handler(({ input }) => restoreCapture(input.name)),
  finishTrash: procedure.input(NameSchema).handler(async ({ context, input }) => {
    const { trashItem } = context.workspaceConfig
    // Without a trash, the capture waits until a computer that has one lists the captures.
    if (trashItem) await finishTrash(input.name, trashItem)
  }),
})
