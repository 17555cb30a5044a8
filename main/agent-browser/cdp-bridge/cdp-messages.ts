import type { RawData } from 'ws'
import { z } from 'zod'

const CdpRequestSchema = z.object({
  id: z.number(),
  method: z.string(),
  params: z.record(z.string(), z.unknown()).nullish(),
  sessionId: z.string().nullish(),
})
export type CdpParams = Record<string, unknown>
export type CdpRequest = { id: number; method: string; params: CdpParams; sessionId?: string }
type CdpEvent = { method: string; params: unknown; sessionId?: string }
type CdpAnswer = { id: number; sessionId?: string } & ({ result: unknown } | { error: { code: number; message: string } })
/** Sends a message to the agent's program. Messages after it has disconnected are dropped. */
export type CdpSend = (message: CdpEvent | CdpAnswer) => void

/** Parses a client's message; returns nothing if it isn't a request. */
export function parseCdpMessage(data: RawData): CdpRequest | undefined {
  const bytes = Array.isArray(data) ? Buffer.concat(data) : Buffer.from(data as Buffer)
  let said: unknown
  try {
    said = JSON.parse(bytes.toString())
  } catch {
    return undefined
  }
  const request = CdpRequestSchema.safeParse(said).data
  if (!request) return undefined
  const { id, method, params, sessionId } = request
  return { id, method, params: params ?? {}, ...(sessionId && { sessionId }) }
}

const REFUSED = -32_000
const METHOD_NOT_FOUND = -32_601

/** An error whose message the agent gets to read. Any other error is a fault of ours or the page's own. */
export class CdpRefusal extends Error {
  override name = 'CdpRefusal'
  readonly code: number
  constructor(message: string, code = REFUSED) {
    super(message)
    this.code = code
  }
}
export const methodNotFound = (): CdpRefusal => new CdpRefusal('Method not found', METHOD_NOT_FOUND)

/** Builds the answer to a request from the outcome of its work, also when that fails. */
export async function answerCdpRequest(
  { id, sessionId }: Pick<CdpRequest, 'id' | 'sessionId'>,
  work: Promise<unknown>,
): Promise<CdpAnswer> {
  const head = { id, ...(sessionId !== undefined && { sessionId }) }
  try {
    return { ...head, result: (await work) ?? {} }
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'Command failed'
    return { ...head, error: { code: error instanceof CdpRefusal ? error.code : REFUSED, message } }
  }
}
