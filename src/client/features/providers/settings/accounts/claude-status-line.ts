/*
 * Turns a Claude account status into the one line of text in its row. Checks run from what is
 * happening now, through a failed install, to the settled state, and the first match wins.
 */
import type { ClaudeAccountStatus } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { downloadedPercent, planName } from '../../../../common/providers/connect-words.ts'
import { typographic } from '../../../../kit/tools/typographic.ts'

const OFFER = 'Pay for a Claude plan? Use it here.'

/** The status of the Claude account. Whatever is in progress comes first. */
export function describe(status: ClaudeAccountStatus): string {
  const { finishing, install, signingIn } = status
  // Comes before the sign-in states, so a download shows even while a sign-in is being finished.
  // With 1 byte received of a total of 0, it reads '0% done'.
  if (install?.state === 'downloading') return `Getting Claude Code ready, ${downloadedPercent(install)}% done.`
  if (finishing) return 'Connecting your Claude account.'
  if (signingIn) return 'Finish signing in to Claude in your browser.'
  // If only an update failed to install, the older copy still works.
  if (install?.state === 'failed' && status.kind === 'not-installed') return `Claude Code didn’t install: ${typographic(install.failed)}`
  // A failed install gets here if a copy already exists, so a signed-in account on the max plan
  // still reads 'Max'.
  switch (status.kind) {
    case 'signed-in':
      // With neither email nor plan the line is empty.
      return [status.email, status.plan && planName(status.plan)].filter(Boolean).join(' · ')
    case 'signed-out':
      return status.expired ? 'You’re signed out. Continue with Claude to sign in again.' : OFFER
    case 'not-a-plan':
      return 'This sign-in uses an API key rather than a Claude subscription. Continue with Claude to sign in with your Claude account.'
    case 'not-installed':
      return OFFER
    case 'unknown':
      return 'Claude Code doesn’t answer yet.'
  }
}
