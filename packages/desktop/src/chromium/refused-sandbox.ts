import { closedUserNamespaces } from '@tesselwick/shared/processes/user-namespaces.ts'
import { DesktopError } from '../desktop-error.ts'
import { installCommand, thisComputer, type Computer } from './locate.ts'

/** What a browser says as it ends for want of its sandbox, the second where its helper program lacks its rights. */
const REFUSED = /no usable sandbox|sandbox helper binary was found, but/i

export const saysSandboxRefused = (said: string): boolean => REFUSED.test(said)

/**
 * The kernel lets the browser make no sandbox, as some distributions have it. What helps is told; going without would give every web
 * page the person's files.
 */
export function sandboxRefused(browser: string, said: string, wayOut: string = howToAllow(browser)): DesktopError {
  const what = `Tesselwick can't open its windows: this computer refuses the browser the sandbox that keeps web pages from your files.`
  return new DesktopError('sandbox-refused', `${what} ${wayOut}`, { cause: said.trim() })
}

/** Debian keeps the helper of its browser, which needs no setting of the kernel, in a package by itself. */
const DEBIANS = ['/usr/bin/chromium', '/usr/lib/chromium/chromium']

export function howToAllow(browser: string, computer: Computer = thisComputer()): string {
  const isDebians = DEBIANS.includes(browser) && /^ID=debian$/m.test(computer.read('/etc/os-release'))
  const way = isDebians ? installCommand(['chromium-sandbox'], computer) : closedUserNamespaces(computer.read)?.openedBy
  return way
    ? `Allow it and start again: ${way}`
    : 'Let programs make “user namespaces”, which the settings of a container can forbid, and start again.'
}
