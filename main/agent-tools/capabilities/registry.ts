import type { Capability } from './capability.ts'

const registered: Capability[] = []

/** Every capability, in the order in which help lists them. Empty until the app has installed them. */
export const CAPABILITIES: readonly Capability[] = registered

/**
 * Called once at launch. The list is passed in because some capabilities use the registry themselves: the shell's own program runs all the
 * others.
 */
export function installCapabilities(capabilities: readonly Capability[]): void {
  const names = new Set(capabilities.map(({ name }) => name))
  if (names.size !== capabilities.length) throw new Error('Two capabilities have one name')
  registered.splice(0, registered.length, ...capabilities)
}
