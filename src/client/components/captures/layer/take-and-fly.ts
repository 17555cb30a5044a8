import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Capture, CaptureContext } from '../../../../shared/captures.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { captureUrl } from '../capture-url.ts'
import { capturesChanged } from '../captures.ts'

export type Size = { width: number; height: number }

type Flight = {
  context: CaptureContext
  /** How long the picture takes into the corner; 0 for a person who wants no motion. */
  flyMs: number
  /** The layer's own area. */
  measure: () => Size
  setFlying: (capture?: Capture) => void
  setHidden: (isHidden: boolean) => void
  setLanding: (isLanding: boolean) => void
  setSize: (size: Size) => void
  setThumbnail: (capture?: Capture) => void
}

/** Takes a capture of the window, from which the layer is hidden by then, and has it fly into the corner. */
export async function takeAndFly({ context, flyMs, measure, ...layer }: Flight): Promise<void> {
  const [chatTitle] = await Promise.all([titleOf(context.chatId), nextPaint()])
  const capture = await rpcClient.captures.take.call({ ...context, ...(chatTitle !== undefined && { chatTitle }) })
  const picture = new Image()
  picture.src = captureUrl(capture)
  await picture.decode()

  // One drawing each for its beginning and its landing, and none in between: the flight must not stutter.
  layer.setSize(measure())
  layer.setThumbnail(undefined)
  layer.setLanding(false)
  layer.setFlying(capture)
  layer.setHidden(false)
  await nextPaint()
  layer.setLanding(true)
  await pause(flyMs)
  layer.setThumbnail(capture)
  layer.setFlying(undefined)
  capturesChanged()
}

/** A chat whose title can't be read is captured all the same. */
async function titleOf(chatId: string | undefined): Promise<string | undefined> {
  const id = ChatIdSchema.safeParse(chatId).data
  const chat = id && (await rpcClient.workspace.chats.byId.call({ id }).catch(() => undefined))
  return chat?.title
}

const pause = (milliseconds: number) => new Promise<void>((resolve) => void setTimeout(resolve, milliseconds))

/** A window out of sight paints nothing. */
const PAINT_WITHIN_MS = 500
/** What is drawn now is on the screen once the frame after it begins. */
const nextPaint = () =>
  withinTimeout(new Promise<void>((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve()))), PAINT_WITHIN_MS)
