import type { Guest, GuestDialog, GuestState } from '@tesselwick/desktop/types/guests.ts'

/** What an agent is told whose page stands still until somebody answers its question. */
export const pageAsks = ({ message }: GuestDialog): Error =>
  new Error(
    `The page asks something and stands still until it is answered: "${message}". Answer with \`agent-browser dialog accept\` or \`dialog dismiss\`.`,
  )

/** Whether the agents' browser program leaves the answer to them: it puts all other dialogs away by itself. */
const isTheirs = ({ kind }: GuestDialog) => kind === 'confirm' || kind === 'prompt'

/** What a page answers to a script, or at once that it asks something itself. */
export async function unlessAsked<Value>(guest: Pick<Guest, 'on' | 'state'>, answer: Promise<Value>): Promise<Value> {
  const { promise: asked, reject } = Promise.withResolvers<never>()
  const look = ({ dialog }: GuestState) => dialog && isTheirs(dialog) && reject(pageAsks(dialog))
  const stop = guest.on('changed', look)
  look(guest.state())
  try {
    return await Promise.race([answer, asked])
  } finally {
    stop()
  }
}
