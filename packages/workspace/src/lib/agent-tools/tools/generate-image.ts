/*
 * The input and the result of a call that makes images and saves them to disk. A result is told
 * apart by `state`, and a failure has no image fields.
 */
import { z } from 'zod'
import { AnsweringProviderSchema, RequestUsageSchema } from './web.ts'

/**
 * `parameters` takes only flat values: `{ aspect_ratio: '1:1', seed: 4 }` parses, but a list or a
 * nested object as a value is rejected.
 */
export const GenerateImageInputSchema = z.object({
  prompt: z.string().describe('What the image shows, in as much detail as matters.'),
  filePath: z.string().describe('The path to save the image at, without its extension.'),
  parameters: z
    .record(z.string(), z.union([z.string(), z.number(), z.boolean()]))
    .optional()
    .describe('Options of the image, of those that the selected model lists.'),
  sourceImages: z.array(z.string()).optional().describe('The paths of images to change or to work from.'),
})

/**
 * A plain shape, not a schema, so it can be spread beside the size fields of a made image and also
 * wrapped alone for a source image.
 */
const file = { filePath: z.string(), modifiedAt: z.number() }
export const GenerateImageOutputSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('success'),
    images: z.array(z.object({ ...file, width: z.number().optional(), height: z.number().optional(), sizeBytes: z.number() })),
    sourceImages: z.array(z.object(file)),
    /** The parameters that the model actually used. */
    appliedParameters: z.record(z.string(), z.unknown()),
    modelId: z.string(),
    modelIdServed: z.string().optional(),
    provider: AnsweringProviderSchema,
    quality: z.string().optional(),
    usage: RequestUsageSchema.optional(),
  }),
  z.object({
    state: z.literal('failure'),
    errorMessage: z.string(),
    /** Can be `no-image-model`, among others. */
    errorType: z.string(),
    responseBody: z.string().optional(),
  }),
])
