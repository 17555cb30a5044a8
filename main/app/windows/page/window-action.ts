import { z } from 'zod'

/** What of the person's doing only a window can see. */
const WINDOW_ACTIONS = {
  folder: z.object({ kind: z.literal('folder'), path: z.string().min(1), selected: z.string().optional() }),
  chat: z.object({ kind: z.literal('chat'), id: z.string().min(1), title: z.string() }),
  screen: z.object({ kind: z.literal('screen'), name: z.string().min(1) }),
  error: z.object({ kind: z.literal('error'), message: z.string().min(1), where: z.string().optional() }),
}
export const WINDOW_ACTION_KINDS = Object.keys(WINDOW_ACTIONS) as (keyof typeof WINDOW_ACTIONS)[]
const WindowActionSchema = z.discriminatedUnion('kind', [
  WINDOW_ACTIONS.folder,
  WINDOW_ACTIONS.chat,
  WINDOW_ACTIONS.screen,
  WINDOW_ACTIONS.error,
])
export type WindowAction = z.infer<typeof WindowActionSchema>

/** A window's report as the action log takes it, or nothing. A window does not say when: the log stamps it. */
export const windowActionOf = (sent: unknown): WindowAction | undefined => WindowActionSchema.safeParse(sent).data
