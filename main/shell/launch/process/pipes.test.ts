/*
 * Runs shell commands while the sandbox folder is a mounted exFAT disk, on which `mkfifo` fails.
 * Pipes must then come from a folder in one of `placesOutsideHome()`, which each case steers
 * through `XDG_RUNTIME_DIR`. A pipeline and a commit with a hook have to work, share one pipes
 * folder, and see no pipe names from inside the sandbox.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { placesOutsideHome } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { openRepositories } from '../../commands/git/person-repositories.fixture.ts'

/** Mounts a disk that can't hold named pipes. */
function mountWithoutPipes(at: string, image: string) {
  writeFileSync(image, '')
  truncateSync(image, 16 * 1024 * 1024)
  execFileSync('mkfs.exfat', [image])
  const device = execFileSync('losetup', ['--find', '--show', image], { encoding: 'utf8' }).trim()
  // Registered before mounting, so the loop device is detached even if `mount` fails.
  onTestFinished(() => {
    spawnSync('umount', ['--lazy', at])
    spawnSync('losetup', ['--detach', device])
  })
  execFileSync('mount', ['-t', 'exfat-fuse', device, at])
}

test.each([
  ['the session has a folder for them', true],
  ['only /tmp can hold them', false],
])(
  'commands and hooks run where the home folder holds no pipes, and reach none of others: %s',
  { tags: 'as-root' },
  async (_name, isSession) => {
    // Chats see their own folder in place of `/tmp`, so the home lies outside it, as people have it.
    const outside = mkdtempSync(path.resolve('node_modules/home-'))
    // Vitest runs these callbacks in reverse order, so this one, registered first, deletes the
    // folder only after the disk inside it is unmounted.
    onTestFinished(() => rmSync(outside, { recursive: true, force: true }))
    vi.stubEnv('TMPDIR', outside)
    const { disk, run } = await openRepositories(({ code }) =>
      writeFileSync(path.join(code, 'one/.git/hooks/pre-commit'), '#!/bin/sh\necho hooked >&2\n', { mode: 0o755 }),
    )
    vi.unstubAllEnvs()
    setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
    onTestFinished(() => void vi.unstubAllEnvs())
    const ofSession = path.join(outside, 'session')
    mkdirSync(ofSession, { mode: 0o700 })
    vi.stubEnv('XDG_RUNTIME_DIR', isSession ? ofSession : undefined)
    const sandbox = disk.at('.config/Tesselwick/runtime/sandbox')
    mkdirSync(sandbox, { recursive: true })
    // This has to precede the first pipe, since `madeNow` keeps its chosen place while the sandbox
    // path stays the same.
    mountWithoutPipes(sandbox, path.join(outside, 'disk'))
    const [place = ''] = placesOutsideHome()

    expect(await run('python3 -c "print(1)" | cat')).toMatchObject({ stdout: '1\n', stderr: '' })
    expect(readdirSync(place).filter((name) => name.startsWith(`pipes-${process.pid}-`))).toHaveLength(1)
    const committed = await run(
      'cd one; echo b >a.txt; git -c user.name=A -c user.email=a@example.com commit -qam second; git log --format=%s',
    )
    expect(committed).toMatchObject({ stdout: 'second\nfirst\n', stderr: 'hooked\n' })
    // Still one: later commands reuse the folder instead of making another.
    expect(readdirSync(place).filter((name) => name.startsWith(`pipes-${process.pid}-`))).toHaveLength(1)
    // Those that are ready for the next programs.
    const [own = ''] = readdirSync(place).filter((name) => name.startsWith(`pipes-${process.pid}-`))
    expect(readdirSync(path.join(place, own))).not.toHaveLength(0)
    // The names exist, as the line before shows from outside, so an empty list means the program
    // can't see them.
    expect((await run(`python3 -c 'import glob; print(glob.glob("${place}/pipes-*/*"))'`)).stdout).toBe('[]\n')
  },
)
