// The package brings no types.
declare module "js-yaml" {
  export function load(
    text: string,
    options?: { listener(event: string, state: { anchorMap: object }): void },
  ): unknown;
  export function dump(value: unknown): string;
}
