/** A request's body as the service reads it. */
export const bodyText = (body: unknown): string => (typeof body === 'string' ? body : (JSON.stringify(body) ?? ''))

/** A response as the service sent it: a JSON text keeps its quotes. */
export const responseText = ({ body, content_type: type }: { body: unknown; content_type: string }): string =>
  typeof body === 'string' && type.includes('json') ? JSON.stringify(body) : bodyText(body)
