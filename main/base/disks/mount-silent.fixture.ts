import { spawn, spawnSync } from 'node:child_process'
import { closeSync, mkdirSync, openSync } from 'node:fs'
import { expect, onTestFinished } from 'vitest'

/** Mounts a file system that never answers, like a share whose server is gone. */
export function mountSilent(at: string): void {
  mkdirSync(at)
  const device = openSync('/dev/fuse', 'r+')
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0,allow_other'
  const { stderr } = spawnSync('mount', ['-i', '-t', 'fuse', '-o', options, '//server/share', at], {
    stdio: ['ignore', 'ignore', 'pipe', device],
    encoding: 'utf8',
  })
  expect(stderr).toBe('')
  // If this process waits for the disk, nothing else could end it.
  const rescue = spawn('sh', ['-c', 'sleep 30; umount -f -l "$0"', at], { detached: true, stdio: 'ignore' })
  onTestFinished(() => {
    process.kill(-rescue.pid!)
    spawnSync('umount', ['-f', '-l', at])
    closeSync(device)
  })
}
