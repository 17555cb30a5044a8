/** The error of a call when no image model is available. If the person then signs in, the chat continues and makes the image. */
export const NO_IMAGE_MODEL = 'no-image-model'
