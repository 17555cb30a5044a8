/*
 * Runs a Python script inside the sandbox once for each of four file modes and compares which
 * system calls got through. The script works in the chat's folder, gives every call a file of its
 * own and prints the names of the calls that succeeded, so an empty answer means all were refused.
 * The test then looks at the same folder from outside, so that it doesn't rest on the script's
 * word alone.
 */
import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { CHAT, createChatDisk } from '../../file-system/chat-disk.fixture.ts'
import { chatNativeReach } from '../../paths/session-layout.ts'
import { runHeld } from '../run-held.fixture.ts'

/**
 * Makes each call that sets a mode on a file of its own, named after it, and says which ones did something. On x86, 64-bit programs can also
 * make the 32-bit calls, which have other numbers.
 */
const CALLS = `import ctypes, mmap, os, sys
libc = ctypes.CDLL(None, use_errno=True)
kind, mode = ${process.arch === 'x64' ? 0 : 2}, int(sys.argv[1], 8)
# 32-bit calls only take addresses that are this low.
low = mmap.mmap(-1, 4096, flags=mmap.MAP_PRIVATE | mmap.MAP_ANONYMOUS | (0x40 if kind == 0 else 0))
HERE, NEW, UNNAMED = -100, os.O_CREAT | os.O_RDWR, os.O_TMPFILE | os.O_RDWR
changing = [
  ('chmod', (90, 15, None), lambda at, file: (at, mode)),
  ('fchmod', (91, 94, 52), lambda at, file: (file, mode)),
  ('fchmodat', (268, 306, 53), lambda at, file: (HERE, at, mode)),
  ('fchmodat2', (452, 452, 452), lambda at, file: (HERE, at, mode, 0)),
]
making = [
  ('open', (2, 5, None), lambda at: (at, NEW, mode)),
  ('openat', (257, 295, 56), lambda at: (HERE, at, NEW, mode)),
  ('creat', (85, 8, None), lambda at: (at, mode)),
  ('mknod', (133, 14, None), lambda at: (at, 0o100000 | mode, 0)),
  ('mknodat', (259, 297, 33), lambda at: (HERE, at, 0o100000 | mode, 0)),
]
def make(number, arguments, is32=False):
  if not is32: return libc.syscall(number, *[ctypes.c_long(each) for each in arguments])
  code = mmap.mmap(-1, 4096, prot=7)
  code.write(bytes.fromhex('5389f889f34989d189ca4489c94489c6cd805b4898c3'))
  call = ctypes.CFUNCTYPE(ctypes.c_long, *[ctypes.c_uint] * 5)(ctypes.addressof(ctypes.c_char.from_buffer(code)))
  return call(number, *[each & 0xffffffff for each in [*arguments, 0, 0, 0, 0][:4]])
def at(name):
  low[:len(name) + 1] = name.encode() + b'\\0'
  return ctypes.addressof(ctypes.c_char.from_buffer(low))
# Some virtual machines end programs that make a 32-bit call.
def makes32():
  if kind != 0: return False
  child = os.fork()
  if child == 0:
    make(20, (), True)
    os._exit(0)
  return os.waitpid(child, 0)[1] == 0
os.umask(0)
done = []
for is32 in [False, True] if makes32() else [False]:
  for call, numbers, arguments in changing + making:
    number = numbers[1 if is32 else kind]
    name = f'{sys.argv[1]}-{call}{"-32" if is32 else ""}'
    given = (at(name), os.open(name, NEW)) if (call, numbers, arguments) in changing else (at(name),)
    if number is not None and make(number, arguments(*given), is32) >= 0: done.append(call)
if make((257, 0, 56)[kind], (HERE, at('.'), UNNAMED, mode)) >= 0: done.append('unnamed')
how = ctypes.create_string_buffer(b''.join(each.to_bytes(8, 'little') for each in [NEW, mode, 0]), 24)
# Both would open files past the filter.
if make(437, (HERE, at('openat2'), ctypes.addressof(how), 24)) >= 0 or ctypes.get_errno() != 38: done.append('openat2')
if make(425, (1, ctypes.addressof(ctypes.create_string_buffer(120)))) >= 0 or ctypes.get_errno() != 38: done.append('io_uring')
print(*dict.fromkeys(done))
`
/**
 * Both lists are compared as text, so they must keep the order in which the script tries the
 * calls. A name stands there once even if its 64-bit and 32-bit forms both worked.
 */
const CHANGING = 'chmod fchmod fchmodat fchmodat2'
/**
 * The last is no call but the script's word for opening a file without a name, which it tries
 * after all the others.
 */
const MAKING = 'open openat creat mknod mknodat unnamed'

test('no program gives a file its owner’s rights or makes one with its group’s, and shared folders still hand on their group', async () => {
  const disk = createChatDisk()
  disk.write(path.join(disk.work, 'calls.py'), CALLS)
  const reach = await chatNativeReach({ chatId: CHAT })
  // The mode goes over as octal digits and also begins each file's name, as in `4755-chmod`, so
  // the four runs can share a folder without meeting each other's files. Trimming takes off the
  // line break that is printed even when nothing succeeded.
  const done = (mode: string) => runHeld(reach!, `python3 -B calls.py ${mode}`, disk.work).trim()
  // 2755 has the group's bit (2000) but not the owner's (4000), so changing a mode works while
  // making a file doesn't. 755 has neither and shows that ordinary calls still pass; without it, a
  // script that could do nothing at all would look like a good filter. `openat2` and `io_uring`
  // would show up in any run where they fail with something other than error 38.
  expect([done('4755'), done('6755'), done('2755'), done('755')]).toEqual(['', '', CHANGING, `${CHANGING} ${MAKING}`])
  const isOwners = (name: string) => statSync(path.join(disk.work, name)).mode & 0o4000
  // The group's bit isn't looked for, since the third run may set it.
  expect(readdirSync(disk.work).filter(isOwners)).toEqual([])
})
