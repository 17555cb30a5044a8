import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { getChatAgentStatus } from '@tesselwick/workspace/lib/chats/activity.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { distinct, liveRead, type Subscribe } from '../base/live-read.ts'
import { procedure, toProcedureError } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { whyFailed } from '../files/actions/why-failed.ts'
import { NotTakenError, type NotTaken } from '../uploads/taken-along.ts'
import { forgetHeldUpTurn, heldUpTurnOf } from './held-up/held-up-turns.ts'
import { SendInputSchema, sendMessage, takeBackSend } from './send.ts'
import { chosenModel } from './step/model-client.ts'
import { stopAgents } from './stop.ts'
import { childTask } from './tasks/child-tasks.ts'
import { goOnWith } from './tasks/hand-work.ts'

const ofChat = z.object({ id: ChatIdSchema })
const mayNameSession = ofChat.extend({ sessionId: StoreId.SessionSchema.optional() })

/** What a message can't take along, with the reason in words that follow its name. Pasted content has no path. */
const LeftSchema = z.array(z.object({ name: z.string(), path: z.string().optional(), reason: z.string() }))

/** Sends the person's message, below `workspace.message`. */
export const createMessage = procedure
  .errors({ NOT_TAKEN: { data: LeftSchema } })
  .input(SendInputSchema)
  .handler(async ({ context, errors, input }) => {
    try {
      return await sendMessage(input, context.workspaceRef)
    } catch (error) {
      if (!(error instanceof NotTakenError)) throw toProcedureError(error, errors)
      const reasonFor = async ({ cause, name, path }: NotTaken) => ({ name, path, reason: await whyFailed(cause, path ?? name, 'read') })
      const left = await Promise.all(error.left.map(reasonFor))
      const message = left.map(({ name, reason }) => `“${name}” can’t go along: ${reason}.`).join(' ')
      throw errors.NOT_TAKEN({ data: left, message, cause: error })
    }
  })

/** Takes back a message whose files are still being copied, below `workspace.message`. */
export const takeBackMessage = procedure
  .input(z.object({ fromDraft: z.string() }))
  .handler(({ input: { fromDraft } }) => takeBackSend(fromDraft))

/** Procedures for a chat's agent, below `workspace.agent`. */
export const agent = {
  /** Stops the chat's agent and its tasks, or only one session. */
  stop: procedure.input(mayNameSession).handler(async ({ context, errors, input }) => {
    try {
      await stopAgents(input, context.workspaceRef)
    } catch (error) {
      throw toProcedureError(error, errors)
    }
  }),
  /** Lets a task go on that failed or was cut off by the end of the app. */
  goOnWithTask: procedure.input(ofChat.extend({ sessionId: StoreId.SessionSchema })).handler(async ({ context, errors, input }) => {
    const task = await childTask(input.id, input.sessionId)
    if (!task) throw errors.NOT_FOUND({ message: 'That task is no longer there', cause: undefined })
    await goOnWith(task, context.workspaceRef)
  }),
  /** Keeps a turn that waits for the connection from running again. */
  leaveHeldUp: procedure.input(ofChat).handler(({ input }) => forgetHeldUpTurn(input.id)),
  /** Runs the agent on the stored session without a new message, for "Try again" and "Run again". */
  run: procedure
    .input(ofChat.extend({ ifIdle: z.boolean().optional(), modelURI: AIGatewayModelURI.Schema, sessionId: StoreId.SessionSchema }))
    .handler(async ({ context, errors, input: { ifIdle, modelURI, ...of } }) => {
      const model = await chosenModel(modelURI).catch((error: unknown) => {
        throw toProcedureError(error, errors)
      })
      const { id: chatId, sessionId } = of
      await ChatWrites.setting(chatId, sessionId, { field: 'askedAgain', value: newMessageIn(chatId) })
      context.workspaceRef.send({ type: 'runSession', ...of, model, ...(ifIdle && { ifIdle }) })
    }),
  live: {
    /** The chat's running sessions and what each is doing, and its turn that waits for the connection. */
    status: procedure.input(ofChat).handler(async function* ({ context: { workspaceRef }, input: { id }, signal }) {
      const changes: Subscribe = (onChange) =>
        publisher.subscribe('record.changed', (change) => change.id === id && change.kind === 'agent' && onChange())
      yield* distinct(
        liveRead({ changes: [changes], read: () => ({ ...getChatAgentStatus({ id, workspaceRef }), heldUp: heldUpTurnOf(id) }), signal }),
      )
    }),
  },
}
