// Nobody but the provider knows how many tokens a text is. These guesses are on the high side, so that what was
// fitted fits.

export const CHARACTERS_PER_TOKEN = 4
const BYTES_PER_TOKEN = 3.5
/** What a picture that is brought to the size for models costs at most. */
const FILE_TOKENS = 1600

/** A text's tokens by its bytes: letters beyond ASCII take more tokens, as they take more bytes. */
export const textTokens = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN)

/** What a result costs as it is sent. */
export const estimatedTokens = ({ files, text }: { files: number; text: string }): number => textTokens(text) + files * FILE_TOKENS
