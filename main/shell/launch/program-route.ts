import { AsyncLocalStorage } from 'node:async_hooks'
import { closeSync } from 'node:fs'

/** Where the shell sends a program's output, as far as that is known before the program runs. */
export type OutputRoute = {
  /** `shown` means that the agent may read it directly. `used` means that a file, a variable or another command gets it, byte for byte. */
  stdout: 'shown' | 'used' | 'dropped'
  stderr: 'shown' | 'dropped' | 'with-stdout'
  /** `fed` means that something is connected to the input, even if it writes nothing. */
  stdin?: 'fed' | 'none'
}

/** Open files that the program reads and writes directly, whatever their size. Whoever starts the program takes them. */
export type RouteFiles = { input?: number | undefined; output?: number | undefined }
type ProgramRoute = OutputRoute & { files?: RouteFiles }

const SHOWN: ProgramRoute = { stdout: 'shown', stderr: 'shown' }
const routes = new AsyncLocalStorage<ProgramRoute>()

export const currentRoute = (): ProgramRoute => routes.getStore() ?? SHOWN
export const withRoute = <Answer>(route: ProgramRoute, work: () => Answer): Answer => routes.run(route, work)

/** Takes over an open file, so that nobody else uses or closes it. */
export function takeFile(which: keyof RouteFiles): number | undefined {
  const { files } = currentRoute()
  const descriptor = files?.[which]
  if (files) files[which] = undefined
  return descriptor
}

export function closeFiles({ input, output }: RouteFiles): void {
  for (const descriptor of [input, output]) if (descriptor !== undefined) closeSync(descriptor)
}
