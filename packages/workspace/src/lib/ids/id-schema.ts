import { z } from 'zod'

/**
 * Accepts the prefix followed by a ULID as it is minted here: upper case, so that ids sort by their
 * creation as plain text. The brand keeps a message's id from passing where a session's is wanted.
 */
export function createIdSchema<Brand extends string>(prefix: string, brandName: Brand) {
  return z
    .string()
    .regex(new RegExp(`^${prefix}[0-7][0-9A-HJKMNP-TV-Z]{25}$`), { error: 'Must be a valid ULID after prefix' })
    .brand(brandName)
}
