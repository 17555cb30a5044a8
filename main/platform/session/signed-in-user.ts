import { z } from 'zod'
import { platformServices } from '../services.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { RPC_LINK } from '../platform-fetch.ts'
import { readJson } from '../requests/read-json.ts'
import { getToken } from './session-store.ts'

const UserSchema = z.object({
  id: z.string(),
  name: z.string().default(''),
  email: z.string().default(''),
  /** The picture's address. May be empty. */
  image: z
    .string()
    .nullish()
    .transform((image) => image ?? ''),
})
type SignedInUser = z.infer<typeof UserSchema>

const USER_WITHIN_MS = 15_000
let known: { token: string; user: SignedInUser } | undefined

/** Who is signed in to the platform; null if nobody is. Rejects if the platform can't say and never has. */
export async function readSignedInUser(signal?: AbortSignal): Promise<SignedInUser | null> {
  const token = getToken()
  if (token === undefined) {
    known = undefined
    return null
  }
  const timeout = AbortSignal.timeout(USER_WITHIN_MS)
  try {
    const answer = await RPC_LINK.fetch(`${platformServices().apiBaseUrl()}/users/me`, {
      headers: getPlatformApiHeaders(),
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    })
    if (answer.status === 401) return null
    if (!answer.ok) throw new Error(`The account answered ${answer.status}`)
    const user = UserSchema.parse(await readJson(answer))
    if (getToken() !== token) return await readSignedInUser(signal)
    known = { token, user }
    return user
  } catch (error) {
    if (known?.token === token && getToken() === token) return known.user
    throw error
  }
}

/** The signed-in person as last read, without a request. Undefined while signed out. */
export const knownSignedInUser = (): SignedInUser | undefined => (known && known.token === getToken() ? known.user : undefined)
