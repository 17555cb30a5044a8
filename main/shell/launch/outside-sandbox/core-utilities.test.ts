/*
 * Checks the conditions under which a core utility leaves the sandbox, and what it gets when it
 * does. The hash check and the opening of an operand run against real files in a temporary chat
 * disk, so links, inodes and file times count as they would for a user. The environment is
 * compared as a whole object. The last test puts the steps together through `unsandboxedRun`, with
 * the hash check replaced, so that its other conditions decide.
 */
import { createHash } from 'node:crypto'
import { closeSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { chat, createChatDisk, grant, rule } from '../../file-system/chat-disk.fixture.ts'
import { REVIEWED, unsandboxedEnv, unsandboxedRun, uutilsBinaryReviewed, type UnsandboxedCall } from './core-utilities.ts'
import { openOperandForStdin } from './operand-file.ts'

test('only exactly the reviewed bytes run outside the sandbox', () => {
  const disk = createChatDisk()
  const binary = disk.write(path.join(disk.root, 'app/coreutils'), 'the program')
  const digest = createHash('sha256').update('the program').digest('hex')
  // The second call finds the same file identity and answers from the remembered hash, without
  // reading the file again.
  expect([uutilsBinaryReviewed(binary, digest), uutilsBinaryReviewed(binary, digest)]).toEqual([true, true])
  // What is remembered is the file's hash, not a yes or no, so another expected hash must fail
  // even while the file is unchanged.
  expect(
    uutilsBinaryReviewed(
      binary,
      digest.replace(/./, (digit) => (digit === '0' ? '1' : '0')),
    ),
  ).toBe(false)
  // Same length and same inode as before: only the file's times reveal that the remembered hash is
  // out of date.
  writeFileSync(binary, 'the progrbm')
  expect(uutilsBinaryReviewed(binary, digest)).toBe(false)
  renameSync(disk.write(`${binary}.new`, 'the program'), binary)
  expect(uutilsBinaryReviewed(binary, digest)).toBe(true)
  rmSync(binary)
  // The missing file has no identity. The folder has one, but can't be read as a file.
  expect([uutilsBinaryReviewed(binary, digest), uutilsBinaryReviewed(disk.root, digest)]).toEqual([false, false])
  // No digest is known yet, and none may come from an installed program.
  expect(Object.values(REVIEWED.targets).flatMap((target) => Object.values(target?.files ?? {}))).toEqual([])
  // Without a second argument, the hash comes from `REVIEWED`, by file name and platform. None is
  // listed, so even the right bytes are refused.
  expect(uutilsBinaryReviewed(disk.write(binary, 'the program'))).toBe(false)
})

test('the shell only opens a file for a program outside the sandbox if there is no doubt about it', async () => {
  const disk = createChatDisk()
  const inWork = (name: string) => path.join(disk.work, name)
  const secret = disk.write(disk.at('Closed/secret'), 'SECRET')
  disk.write(disk.at('Granted/inner/secret'), 'SECRET')
  disk.set({
    folders: [rule(disk.at('Closed'), 'never'), rule(disk.at('Granted/inner'), 'never')],
    ...chat({ grants: [grant(disk.at('Granted'))] }),
  })
  disk.write(inWork('own'), 'own')
  disk.write(inWork('sub/-own'), 'own')
  disk.write(inWork('twice'), 'SECRET')
  // Both names now have a link count of 2. Either is refused, since the other could lie in a
  // closed folder.
  linkSync(inWork('twice'), inWork('second-name'))
  symlinkSync(secret, inWork('link'))
  symlinkSync(path.dirname(secret), inWork('folder'))
  // Accepted below, because the rules are applied to the link's target and that is the file
  // opened.
  symlinkSync(inWork('own'), inWork('link-to-own'))
  symlinkSync('/proc/self/environ', inWork('environ'))
  const layout = await disk.layout()
  const read = async (operand: string) => {
    const fd = await openOperandForStdin({ layout, operand, resolvePath: (given) => path.resolve(disk.work, given) })
    if (fd === undefined) return undefined
    try {
      return readFileSync(fd, 'utf8')
    } finally {
      // `openOperandForStdin` leaves closing to its caller.
      closeSync(fd)
    }
  }
  for (const name of ['own', './sub/../own', inWork('own'), 'sub/-own', 'link-to-own'])
    expect([name, await read(name)]).toEqual([name, 'own'])
  // The empty operand is refused before any path is resolved; `.` and `sub` exist but aren't
  // regular files.
  const refused = ['', '.', 'sub', 'missing', 'twice', 'second-name', 'link', 'folder/secret', 'environ', secret]
  const places = [disk.at('Granted/inner/secret'), '/proc/self/environ', '/dev/zero', '/etc/passwd', `/proc/self/root${secret}`]
  for (const name of [...refused, ...places]) expect([name, await read(name)]).toEqual([name, undefined])

  // A folder is replaced with a link between the check and the opening.
  mkdirSync(inWork('real'))
  disk.write(inWork('real/secret'), 'own')
  let isSwapping = true
  const swapping = (async () => {
    while (isSwapping) {
      renameSync(inWork('real'), inWork('aside'))
      symlinkSync(path.dirname(secret), inWork('real'))
      // Gives way to the reads while the link is in place; the pause after the next two calls does
      // so while the folder is.
      await new Promise(setImmediate)
      rmSync(inWork('real'))
      renameSync(inWork('aside'), inWork('real'))
      await new Promise(setImmediate)
    }
  })()
  const seen = new Set<string | undefined>()
  for (let tries = 0; tries < 500; tries++) seen.add(await read('real/secret'))
  isSwapping = false
  await swapping
  // Both `own` and undefined are fine, depending on where a swap hits. What must not appear is the
  // closed file's text.
  expect(seen).not.toContain('SECRET')
})

test('the environment outside the sandbox names no folder, no program and no file', () => {
  const placed = {
    PATH: '/mine',
    HOME: '/home/me',
    LD_PRELOAD: '/tmp/x.so',
    DYLD_INSERT_LIBRARIES: 'x',
    GCONV_PATH: '/tmp',
    TMPDIR: '/work',
  }
  // `LC_ALL` and `LC_TIME` contain slashes, which a locale name can't. `lc_ctype` comes back as
  // `LC_CTYPE`, since names are compared in upper case.
  const spoken = { LANG: 'de_DE.UTF-8', LC_ALL: '../../tmp/x', LC_TIME: '/tmp/x', lc_ctype: 'C', LOCPATH: '/tmp', TZ: ':/tmp/zone' }
  const given = { ...placed, ...spoken }
  const own = { TMPDIR: '/t', TMP: '/t', TEMP: '/t', NO_COLOR: '1', TERM: 'dumb' }
  expect(unsandboxedEnv(given, { platform: 'linux', tempDir: '/t' })).toEqual({ ...own, LANG: 'de_DE.UTF-8', LC_CTYPE: 'C' })
  const onWindows = { platform: 'win32', systemRoot: 'C:\\Windows', tempDir: '/t' } as const
  expect(unsandboxedEnv({ tz: 'Europe/Rome', SystemRoot: 'D:\\x' }, onWindows)).toEqual({
    ...own,
    TZ: 'Europe/Rome',
    SystemRoot: 'C:\\Windows',
  })
  // Each part of a zone name must begin with a letter, which rules out `..`, a leading slash and
  // the empty string.
  for (const TZ of ['../x', '/etc/x', 'Europe/../x', 'a\nb', '']) expect(unsandboxedEnv({ TZ }, { tempDir: '/t' })).not.toHaveProperty('TZ')
})

test('a call stays in the sandbox unless the setting, its arguments, its program and its pipes all allow it to leave', async () => {
  const disk = createChatDisk()
  disk.write(path.join(disk.work, 'own'), 'own')
  const layout = await disk.layout()
  const run = async (args: string, more: Partial<UnsandboxedCall> = {}) => {
    const answer = await unsandboxedRun({
      route: { name: 'wc', binary: 'coreutils' },
      args: args.split(' '),
      program: '/app/coreutils',
      context: {},
      layout,
      resolvePath: (given) => path.resolve(disk.work, given),
      isReviewed: () => true,
      ...more,
    })
    // Nothing is started here, so the test has to close the operand's file itself.
    if (answer?.fd !== undefined) closeSync(answer.fd)
    return answer && answer.args.join(' ')
  }
  expect(await run('-l')).toBeUndefined()
  // A route with its own way out returns before the setting and the arguments are looked at.
  expect(await run('-x', { route: { name: 'wc', binary: 'coreutils', outsideSandbox: true } })).toBe('-x')
  const letOut: WorkspaceConfig = { ...getWorkspaceConfig(), uutilsOutsideSandbox: true }
  setWorkspaceConfig(letOut)
  // `own` disappears from the arguments because the program gets the file as its open input
  // instead.
  expect([await run('-l'), await run('-l own')]).toEqual(['-l', '-l'])
  expect(await run('-l', { isReviewed: () => false })).toBeUndefined()
  // The agent may write to its work folder, so it could exchange the program before it starts.
  expect(await run('-l', { program: path.join(disk.work, 'coreutils') })).toBeUndefined()
  expect(await run('-l own', { context: { stdinHandoff: 'x' } })).toBeUndefined()
  // `wc` reading its input prints no file name. It would have to be added afterwards, which can't
  // be done once the output goes straight into a pipe.
  expect(await run('-l own', { context: { offerPipeHandoff: true } })).toBeUndefined()
  // `grep` takes the name through `--label` and prints it itself, so the pipe is no obstacle.
  expect(await run('x own', { context: { offerPipeHandoff: true }, route: { name: 'grep', binary: 'grep' } })).toBe('--label=own x')
  expect(await run('-l', { route: { name: 'wc', binary: 'find' } })).toBeUndefined()
})
