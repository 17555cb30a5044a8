import { spawnSync } from 'node:child_process'
import { globSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { closedUserNamespaces } from './user-namespaces.ts'

const FORBIDDING: Record<string, string> = {
  '/proc/sys/user/max_user_namespaces': '0\n',
  '/proc/sys/kernel/unprivileged_userns_clone': '0\n',
  '/proc/sys/kernel/apparmor_restrict_unprivileged_userns': '1\n',
}

/** Runs the command in a terminal's shell, with stand-ins for `sudo` and what it starts. Returns the files that it leaves in /etc. */
function run(command: string, { accepts = true } = {}) {
  const root = mkdtempSync(path.join(tmpdir(), 'etc-'))
  for (const folder of ['bin', 'sysctl.d', 'apparmor.d']) mkdirSync(path.join(root, folder))
  const program = (name: string, text: string) => writeFileSync(path.join(root, 'bin', name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  program('sudo', 'exec "$@"')
  program('sysctl', `echo "$@" >> ${root}/set`)
  program('apparmor_parser', `cat > ${root}/loaded; exit ${accepts ? 0 : 1}`)
  const { status, stderr } = spawnSync('sh', ['-c', command.replaceAll('/etc/', `${root}/`)], {
    cwd: root,
    encoding: 'utf8',
    env: { PATH: `${root}/bin:/usr/bin:/bin` },
  })
  const files = Object.fromEntries(globSync('*.d/*', { cwd: root }).map((name) => [name, readFileSync(path.join(root, name), 'utf8')]))
  return { status, stderr, files, all: readdirSync(root).toSorted() }
}

test('nothing has to be opened where the kernel forbids nothing', () => {
  expect(closedUserNamespaces(() => '')).toBe(undefined)
})

test('one command opens all that is closed, now and after the next start', () => {
  const { openedBy = '' } = closedUserNamespaces((file) => FORBIDDING[file] ?? '', '/home/ann/tesselwick/bin/node') ?? {}
  expect(openedBy).toMatch(/^sudo [^\n]*$/)
  const { files, status } = run(openedBy)
  expect(status).toBe(0)
  expect(files).toEqual({
    'sysctl.d/99-tesselwick.conf': 'user.max_user_namespaces=10000\nkernel.unprivileged_userns_clone=1\n',
    [`apparmor.d/${Object.keys(files).at(-1)?.slice('apparmor.d/'.length)}`]: expect.stringMatching(
      /^abi <abi\/4\.0>, profile tesselwick-\w{8} \/home\/ann\/tesselwick\/bin\/node flags=\(unconfined\) \{ userns, \}\n$/,
    ),
  })
})

test.each([
  ['Ann’s work/it\'s "here"/node', String.raw`Ann’s\040work/it\047s\040\042here\042/node`],
  ['$(touch a)`touch b`;touch c/\\n/node', String.raw`\044\050touch\040a\051\140touch\040b\140\073touch\040c/\134n/node`],
  ['*/{a,b}[c]/@{HOME}\nd/node', String.raw`\052/\173a\054b\175\133c\135/\100\173HOME\175\012d/node`],
])('a profile is only for the program at %j', (name, written) => {
  const only = (file: string) => (file.includes('apparmor') ? '1' : '')
  const { openedBy = '' } = closedUserNamespaces(only, `/home/${name}`) ?? {}
  const { all, files, status, stderr } = run(openedBy)
  expect({ status, stderr, all }).toEqual({ status: 0, stderr: '', all: ['apparmor.d', 'bin', 'loaded', 'sysctl.d'] })
  expect(Object.values(files)).toEqual([expect.stringContaining(` /home/${written} flags=`)])
  // AppArmor wouldn't start with a profile that it can't read.
  expect(run(openedBy, { accepts: false })).toMatchObject({ status: 1, files: {} })
})
