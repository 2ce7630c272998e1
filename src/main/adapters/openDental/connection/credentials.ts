import { z } from "zod";

/** Where the practice's database is and who reads it. */
export const openDentalCredsSchema = z.looseObject({
  host: z.string(),
  port: z.number(),
  database: z.string(),
  user: z.string(),
  password: z.string(),
});
export type OpenDentalCreds = z.infer<typeof openDentalCredsSchema>;
