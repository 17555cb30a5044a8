import type { ShellFileSystem } from '../contracts.ts'

type Call = { name: keyof ShellFileSystem; args: unknown[]; run: (args?: unknown[]) => unknown }

/** Which arguments of a call are paths to work on. For calls not listed here, only the first is. */
const PATH_ARGUMENTS: Partial<Record<keyof ShellFileSystem, number[]>> = { cp: [0, 1], mv: [0, 1], link: [0, 1], symlink: [1] }
/** Calls that touch no file. */
const PURE = new Set<string | symbol>(['resolvePath', 'getAllPaths'])

/** A file system that passes every call on to another one, with changed paths or with something done around each call. */
export function wrapCalls(fs: ShellFileSystem, { around = ({ run }) => run(), paths = (given) => given }: Wrapping): ShellFileSystem {
  return new Proxy(fs, {
    get(target, name) {
      const method: unknown = Reflect.get(target, name)
      if (typeof method !== 'function') return method
      if (PURE.has(name)) return method.bind(target)
      const places = PATH_ARGUMENTS[name as keyof ShellFileSystem] ?? [0]
      return (...given: unknown[]) => {
        const args = given.map((arg, index) => (places.includes(index) && typeof arg === 'string' ? paths(arg) : arg))
        return around({ name: name as keyof ShellFileSystem, args, run: (changed = args) => Reflect.apply(method, target, changed) })
      }
    },
  })
}

type Wrapping = {
  around?: (call: Call) => unknown
  paths?: (given: string) => string
}
