import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'

/** Runs a script that must succeed. */
export const sh = (script: string, cwd?: string) => execFileSync('/bin/sh', ['-ec', script], { cwd, stdio: ['ignore', 'ignore', 'pipe'] })

/** How each kind of disk is made and mounted. */
export const DISKS = {
  ext4: ['mkfs.ext4 -q', 'mount'],
  btrfs: ['mkfs.btrfs -q', 'mount'],
  ntfs: ['mkfs.ntfs -q -F -f', 'ntfs-3g'],
  exfat: ['mkfs.exfat', 'mount.exfat-fuse'],
} as const

/** Mounts a new disk in a file, until the test ends. */
export function mountDisk(kind: keyof typeof DISKS, at: string) {
  const file = path.join(mkdtempSync(path.join(os.tmpdir(), 'disk-')), 'disk')
  const [make, mount] = DISKS[kind]
  mkdirSync(at)
  sh(`truncate -s 200M ${file}; ${make} ${file}`)
  const device = execFileSync('losetup', ['--find', '--show', file], { encoding: 'utf8' }).trim()
  sh(`${mount} ${device} ${at}`)
  onTestFinished(() => {
    spawnSync('umount', ['-l', at])
    spawnSync('losetup', ['--detach', device])
    rmSync(path.dirname(file), { recursive: true })
  })
}
