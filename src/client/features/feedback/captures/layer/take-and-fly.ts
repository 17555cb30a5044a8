import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Capture, CaptureContext } from '../../../../../shared/captures.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { captureUrl } from '../../../../common/problem-reports/capture-url.ts'
import { capturesChanged } from '../captures.ts'

export type Size = { width: number; height: number }

type Flight = {
  context: CaptureContext
  /** How long the picture takes to reach the corner. 0 if the person prefers no motion. */
  flyMs: number
  /** Returns the size of the layer. */
  measure: () => Size
  setFlying: (capture?: Capture) => void
  setHidden: (isHidden: boolean) => void
  setLanding: (isLanding: boolean) => void
  setSize: (size: Size) => void
  setThumbnail: (capture?: Capture) => void
}

/** Hides the layer, captures the window, and makes the picture fly into the corner. */
export async function takeAndFly({ context, flyMs, measure, ...layer }: Flight): Promise<void> {
  const [chatTitle] = await Promise.all([titleOf(context.chatId), nextPaint()])
  const capture = await rpcClient.captures.take.call({ ...context, ...(chatTitle !== undefined && { chatTitle }) })
  const picture = new Image()
  picture.src = captureUrl(capture)
  await picture.decode()

  // Render only at the start and the end of the flight, so that it doesn't stutter.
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

/** If the title can't be read, the capture is taken without it. */
async function titleOf(chatId: string | undefined): Promise<string | undefined> {
  const id = ChatIdSchema.safeParse(chatId).data
  const chat = id && (await rpcClient.workspace.chats.byId.call({ id }).catch(() => undefined))
  return chat?.title
}

const pause = (milliseconds: number) => new Promise<void>((resolve) => void setTimeout(resolve, milliseconds))

/** A hidden window never paints, so don't wait for it any longer than this. */
const PAINT_WITHIN_MS = 500
/** The current changes are on screen once the next frame begins. */
const nextPaint = () =>
  withinTimeout(new Promise<void>((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve()))), PAINT_WITHIN_MS)
