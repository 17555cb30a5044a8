import type { Guest, GuestDialog, GuestState } from '@tesselwick/desktop/types/guests.ts'

/** What an agent is told when its page is blocked by a dialog. */
export const pageAsks = ({ message }: GuestDialog): Error =>
  new Error(
    `The page asks something and stands still until it is answered: "${message}". Answer with \`agent-browser dialog accept\` or \`dialog dismiss\`.`,
  )

/** What an agent is told when the dialog came by what the person did. */
export const pageAsksPerson = ({ message }: GuestDialog): Error =>
  new Error(
    `The page shows the user a message and stands still until they have answered it: "${message}". It is theirs to answer. Work in a tab of your own meanwhile (\`agent-browser tab new <address>\`).`,
  )

/** Whether the page stands still until the dialog is answered. The app's own questions about a page don't stop it. */
export const isBlocking = ({ kind }: GuestDialog): boolean => kind === 'alert' || kind === 'confirm' || kind === 'prompt'

/** Whether the agent has to answer the dialog. The agents' browser program dismisses all other kinds by itself. */
const isTheirs = ({ kind }: GuestDialog) => kind === 'confirm' || kind === 'prompt'

/**
 * Waits for a page's answer to an agent's command, but throws at once if the page asks the person something. If the command is a script, the
 * same goes for a dialog of the agent's own that its program doesn't close by itself.
 */
export async function unlessAsked<Value>(
  guest: Pick<Guest, 'on' | 'state'>,
  answer: Promise<Value>,
  { isAgents, isScript }: { isAgents: () => boolean; isScript: boolean },
): Promise<Value> {
  const { promise: asked, reject } = Promise.withResolvers<never>()
  function look({ dialog }: GuestState) {
    if (!dialog || !isBlocking(dialog)) return
    if (!isAgents()) reject(pageAsksPerson(dialog))
    else if (isScript && isTheirs(dialog)) reject(pageAsks(dialog))
  }
  const stop = guest.on('changed', look)
  look(guest.state())
  try {
    return await Promise.race([answer, asked])
  } finally {
    stop()
  }
}
