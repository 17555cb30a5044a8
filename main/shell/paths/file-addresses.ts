import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { Layout } from '../contracts.ts'
import { classifyHostPath } from './layout.ts'

export const fileUrlOfHostPath = fileUrlOf

/** The agent's path for the file behind a `file:` address; null if it is in none of the layout's folders. */
export function agentPathOfFileUrl(layout: Layout, address: string): string | null {
  const hostPath = hostPathOfFileUrl(address)
  const found = hostPath === undefined ? null : classifyHostPath(layout, hostPath)
  return found && !found.escapes ? found.shellPath : null
}
