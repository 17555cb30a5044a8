// Only the provider knows exactly how many tokens a text has. These estimates are rather high, so that a text that was fitted will really
// fit.

export const CHARACTERS_PER_TOKEN = 4
const BYTES_PER_TOKEN = 3.5
/** The most tokens that a picture can take after it was resized for models. */
const FILE_TOKENS = 1600

/** Estimates a text's tokens from its bytes, because characters beyond ASCII take more of both. */
export const textTokens = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN)

/** Estimates the tokens that a result takes when it is sent. */
export const estimatedTokens = ({ files, text }: { files: number; text: string }): number => textTokens(text) + files * FILE_TOKENS
