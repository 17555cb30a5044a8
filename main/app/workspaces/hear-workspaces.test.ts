/*
 * Puts a registered workspace on a mount that never answers and launches twice: first while
 * another workspace is due to open, then with the silent one active. `hearWorkspaces` has to come
 * before both launches, because the synchronous checks after it rely on what it found out about
 * the disk.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { mountSilent } from '../../base/disks/mount-silent.fixture.ts'
import { noteSilentPlaces } from '../../base/disks/silent-disks.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { hearWorkspaces } from './hear-workspaces.ts'
import { resolveLaunchWorkspace } from './opening/launch-verdict.ts'
import { listWorkspaces } from './registry/listing.ts'
import { updateRegistry } from './registry/registry.ts'

test(
  'the app starts while the server with one of its workspaces never answers, and says so if it is the one to open',
  { tags: 'as-root' },
  async () => {
    const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'silent-')))
    onTestFinished(() => rmSync(home, { recursive: true, force: true }))
    const [server, userDataDir] = ['Server', 'own'].map((name) => path.join(home, name))
    const work = { id: 'work', path: path.join(server, 'Work') }
    updateRegistry({ userDataDir, change: (registry) => ({ ...registry, workspaces: [...registry.workspaces, work] }) })
    mountSilent(server)
    // Silent places are kept for the whole process, so they would otherwise outlast this test.
    onTestFinished(() => noteSilentPlaces([]))
    const launch = () => resolveLaunchWorkspace({ log: silentLogger, packaged: true, userDataDir })

    const start = performance.now()
    await hearWorkspaces(userDataDir)
    expect(launch()).toMatchObject({ kind: 'unplaced', id: 'default' })
    expect(listWorkspaces({ userDataDir }).map(({ id, isReachable }) => [id, isReachable])).toContainEqual(['work', false])
    // Only the registry changes here. The disk isn't heard again, so the second launch uses the
    // earlier finding.
    updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: 'work' }) })
    expect(launch()).toMatchObject({ kind: 'refused', refusal: { reason: 'slow' } })
    // The limit covers the hearing, the listing and both launches together.
    expect(performance.now() - start).toBeLessThan(20_000)
  },
)
