import type { Guest, GuestDialog, GuestState } from '@tesselwick/desktop/types/guests.ts'

/** What an agent is told when its page is blocked by a dialog. */
export const pageAsks = ({ message }: GuestDialog): Error =>
  new Error(
    `The page asks something and stands still until it is answered: "${message}". Answer with \`agent-browser dialog accept\` or \`dialog dismiss\`.`,
  )

/** Whether the agent has to answer the dialog. The agents' browser program dismisses all other kinds by itself. */
const isTheirs = ({ kind }: GuestDialog) => kind === 'confirm' || kind === 'prompt'

/** Waits for a page's answer to a script, but throws at once if the page opens a dialog that the agent must answer. */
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
