import { createRequire } from 'node:module'
import { attempt } from '@tesselwick/shared/attempt.ts'

/**
 * Gives a file or folder what else the system keeps with another one: tags, where it was downloaded from, who else may open it. Does what
 * the disk allows. Synchronous, so call it only for disks that have just answered. Set permissions afterwards: they may forbid this.
 */
export function copyAttributes(from: string, to: string): void {
  const attributes = systemAttributes()
  if (!attributes) return
  // The package's errors don't tell what disks refuse from what is missing.
  for (const name of attempt(() => attributes.listAttributesSync(from)) ?? []) {
    if (name.startsWith(SYSTEMS_OWN)) continue
    // One may have been removed meanwhile, and another disk may refuse some of them.
    attempt(() => attributes.setAttributeSync(to, name, attributes.getAttributeSync(from, name) ?? ''))
  }
}

/** Sets one of these, where the disk keeps any. */
export const setAttribute = (file: string, name: string, value: string): void =>
  attempt(() => systemAttributes()?.setAttributeSync(file, name, value))

/** These say what the system thinks of a file's content and place. It gives each file its own. */
const SYSTEMS_OWN = 'security.'

type Attributes = Pick<typeof import('@napi-rs/xattr'), 'getAttributeSync' | 'listAttributesSync' | 'setAttributeSync'>
let loaded: { attributes: Attributes | undefined } | undefined

/**
 * Undefined on Windows, which has no such attributes. The package finds its machine code beside itself, so it is loaded from `node_modules`
 * in the bundled app, too.
 */
const systemAttributes = () =>
  (loaded ??= { attributes: attempt(() => createRequire(import.meta.url)('@napi-rs/xattr') as Attributes) }).attributes
