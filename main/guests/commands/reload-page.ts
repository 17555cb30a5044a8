import type { CommandOverride } from './send-command.ts'

const WOULD_SEND_AGAIN =
  'This page is the answer to a form that was sent. Loading it again would send the form once more, and might repeat an order. `agent-browser open <address>` opens a page anew without sending anything.'

/** Loads a page again for an agent, unless that would send a form again. Only the person may decide that. */
export const reloadPage: CommandOverride = async ({ entry, forward }) => {
  if (entry.guestContents?.state().isFromForm) throw new Error(WOULD_SEND_AGAIN)
  return forward()
}
