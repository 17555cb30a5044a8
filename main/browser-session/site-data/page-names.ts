import { readdirSync } from 'node:fs'
import path from 'node:path'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { diskOf, keepsFileNumbers } from '../../base/disks/mounts.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { FileIdentitySchema, identityNow, isStillSameFile, type FileIdentity } from '../../base/files/identity.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath, realPath } from '../../base/files/moves/moved-path.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

// What the pages of a folder have stored belongs to an address, which is made from a name. A folder's first name is its path, and it keeps
// that name wherever it goes. In the folder for downloads, each page has one of its own.

const NamedSchema = z.object({
  /** As a path is written in an address. Only given to what takes the place of a thing that is gone. */
  name: z.string(),
  /** Where the thing was last seen, with links followed. */
  at: z.string(),
  /** Absent if its disk can't tell it from others. Then its path has to do. */
  identity: FileIdentitySchema.optional(),
})
type Named = z.infer<typeof NamedSchema>

const KeptSchema = z.object({
  /** The folder with this list. If it is another one, all was copied, for example to a new computer, and nothing has its old identity. */
  folder: FileIdentitySchema.optional().catch(undefined),
  named: z.array(NamedSchema),
})

type PageNames = {
  /** The name of a folder or page, given its present path as in an address. */
  nameOf: (place: string) => string
  /** Call this when the app has moved something. */
  follow: (from: string, to: string) => void
}

export function openPageNames(file: string): PageNames {
  let known: Named[] | undefined
  const all = () => (known ??= readNamed(file))

  function keep(named: Named[]) {
    known = named
    try {
      writeWholeFile(file, JSON.stringify({ folder: identityAt(path.dirname(file)), named }))
    } catch (error) {
      // It holds for this run, and is written with the next change.
      captureFor('browser')(error)
    }
  }
  function freeName(place: string): string {
    const taken = new Set(all().map(({ name }) => name))
    let name = place
    // No path in an address contains a question mark.
    for (let count = 2; taken.has(name); count++) name = `${place}?${count}`
    return name
  }

  return {
    nameOf(place) {
      const asked = hostPathOfFileUrl(`file://${place}`)
      const at = asked === undefined ? undefined : realPath(asked)
      if (at === undefined) return all().findLast((one) => one.at === path.resolve(asked ?? place))?.name ?? freeName(place)
      const identity = identityAt(at)
      const same = all().find((one) => identity && isSame(one, identity)) ?? all().findLast((one) => one.at === at && mayBe(one, identity))
      const now = { name: same?.name ?? freeName(place), at, ...(identity && { identity }) }
      if (!same) keep([...all(), now])
      else if (same.at !== at || (identity && !(same.identity && isStillSameFile(same.identity, identity))))
        keep(all().map((one) => (one === same ? now : one)))
      return now.name
    },
    follow(from, to) {
      const moved = all().map((one) => {
        const at = movedPath(one.at, { from, to } satisfies Places)
        return at === one.at ? one : { name: one.name, at, identity: identityAt(at) }
      })
      if (moved.some((one, index) => one !== all()[index])) keep(moved)
    },
  }
}

/** On a copy of a disk, everything has the same numbers, and the original may be there, too. */
function isSame({ at, identity: was }: Named, identity: FileIdentity): boolean {
  if (!was || !isStillSameFile(was, identity)) return false
  const there = was.dev === identity.dev ? undefined : identityAt(at)
  return !there || there.dev === identity.dev || !isStillSameFile(was, there)
}

/**
 * Whether what lies in a thing's place goes on for it. Programs replace a file whenever they save it, and a folder when they build it anew,
 * and then the old one is gone.
 */
function mayBe({ at, identity: was }: Named, identity: FileIdentity | undefined): boolean {
  return !was || !identity || !isBeside(at, was)
}

function isBeside(at: string, identity: FileIdentity): boolean {
  const folder = path.dirname(at)
  return readdirSync(folder).some((name) => {
    const there = identityAt(path.join(folder, name))
    return there !== undefined && isStillSameFile(identity, there)
  })
}

/** Undefined if the thing can't be told from a later one with the same number. */
function identityAt(at: string): FileIdentity | undefined {
  try {
    const identity = isOnSilentDisk(at) ? null : identityNow(at)
    return identity?.born !== undefined && keepsFileNumbers(diskOf(at)) ? identity : undefined
  } catch {
    return undefined
  }
}

function readNamed(file: string): Named[] {
  const read = readJsonRecordSync(file)
  const kept = read.kind === 'read' ? KeptSchema.safeParse(read.record).data : undefined
  if (!kept) return []
  const here = identityAt(path.dirname(file))
  const isCopied = kept.folder && here && !isStillSameFile(kept.folder, here)
  return isCopied ? kept.named.map(({ at, name }) => ({ at, name })) : kept.named
}
