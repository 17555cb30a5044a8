import fs from 'node:fs'
import promises from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'

type Calls = Record<string, (...given: unknown[]) => unknown>

/**
 * Makes the disk of a folder a network disk whose server is gone: the system still takes what is written to open files, but no call with a
 * path ever returns. Returns how it ends, and the names of the synchronous calls there. Each would have stopped the whole app.
 */
export function killDisk(folder: string): { back: () => void; hanging: string[] } {
  const there = Promise.withResolvers<void>()
  const hanging: string[] = []
  const isOnIt = (place: unknown) => typeof place === 'string' && place.startsWith(folder)
  const replace = (calls: Calls, names: string[], by: (name: string, call: Calls[string]) => Calls[string]) => {
    const real = Object.fromEntries(names.map((name) => [name, calls[name]]))
    for (const name of names) calls[name] = by(name, real[name])
    return () => Object.assign(calls, real)
  }
  const restores = [
    replace(
      promises as unknown as Calls,
      ['access', 'appendFile', 'lstat', 'mkdir', 'open', 'readdir', 'readFile', 'stat', 'statfs', 'writeFile'],
      (_, call) =>
        async (...given) => {
          if (isOnIt(given[0])) await there.promise
          return call(...given)
        },
    ),
    replace(
      fs as unknown as Calls,
      Object.keys(fs).filter((name) => name.endsWith('Sync')),
      (name, call) =>
        (...given) => {
          if (isOnIt(given[0])) hanging.push(name)
          return call(...given)
        },
    ),
  ]
  syncBuiltinESMExports()
  return {
    hanging,
    back() {
      for (const restore of restores) restore()
      syncBuiltinESMExports()
      there.resolve()
    },
  }
}
