// The process of `rename-at-once.ts`. Node.js has no call for Linux's rename that refuses a taken name. This process calls the system's own
// library instead, and is started with `--experimental-ffi` for that.

export type RenameAsked = { from: string; to: string }
/** `error` is the system's error number, 0 on success. */
export type RenameProcessMessage = { ready: true } | { error: number }

type Ffi = {
  dlopen(
    library: string,
    definitions: Record<string, { arguments: string[]; return: string }>,
  ): { functions: { renameat2(...given: (number | string)[]): number; __errno_location(): bigint } }
  getInt32(pointer: bigint, offset: number): number
}

const WORKING_FOLDER = -100
const KEEP_WHAT_IS_THERE = 1

const ffi = process.getBuiltinModule('node:ffi') as unknown as Ffi
const { functions } = ffi.dlopen('libc.so.6', {
  renameat2: { arguments: ['int32', 'string', 'int32', 'string', 'uint32'], return: 'int32' },
  __errno_location: { arguments: [], return: 'pointer' },
})
const lastError = functions.__errno_location()

function rename({ from, to }: RenameAsked): number {
  const failed = functions.renameat2(WORKING_FOLDER, from, WORKING_FOLDER, to, KEEP_WHAT_IS_THERE)
  return failed ? ffi.getInt32(lastError, 0) : 0
}

const tell = (told: RenameProcessMessage) => process.send?.(told)
process.on('message', (asked: RenameAsked) => tell({ error: rename(asked) }))
process.on('disconnect', () => process.exit())
tell({ ready: true })
