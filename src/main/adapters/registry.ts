import { IPC } from "../../shared/channels/index.ts";
import type { AdapterDescriptor, PMSAdapter } from "../../shared/records/adapter.ts";
import { broadcast } from "../webApp/broadcast.ts";
import { ClipboardAdapter } from "./ClipboardAdapter.ts";
import { UNIVERSAL_PMS_DESCRIPTORS } from "./catalogue/descriptors.ts";
import { MedesyncCUAAdapter } from "./catalogue/MedesyncCUAAdapter.ts";
import { resolveUniversalAdapterIds } from "./catalogue/selection.ts";
import { UniversalCUAAdapter } from "./catalogue/UniversalCUAAdapter.ts";
import { OpenDentalAdapter } from "./openDental/OpenDentalAdapter.ts";
import { DentrixCUAAdapter, EaglesoftCUAAdapter, OpenDentalCUAAdapter } from "./screen/ScreenAdapter.ts";

/** The adapter that works a practice software on screen, by the engine's name for that software. */
const PMS_ID_TO_ADAPTER = new Map([
  ["opendental", "open-dental-cua"],
  ["dentrix", "dentrix-cua"],
  ["eaglesoft", "eaglesoft"],
  ...Object.values(UNIVERSAL_PMS_DESCRIPTORS).map(({ pmsId, adapterId }) => [pmsId, adapterId] as const),
]);

/** Every practice software that the program can reach, by adapter id and in the order they were registered. */
export class AdapterRegistry {
  readonly #adapters = new Map<string, PMSAdapter>();

  register(adapter: PMSAdapter, adapterId = adapter.descriptor.id): void {
    this.#adapters.set(adapterId, adapter);
    adapter.setPatientsImportedNotifier?.((announcement) =>
      broadcast(IPC.EVENT_PATIENTS_IMPORTED, { adapterId, ...announcement }),
    );
  }

  get(id: string): PMSAdapter {
    const adapter = this.#adapters.get(id);
    if (!adapter) throw new Error(`Unknown adapter id: ${id}`);
    return adapter;
  }

  resolveAdapterIdForPms(pmsId: string): string | null {
    const id = PMS_ID_TO_ADAPTER.get(pmsId);
    return id && this.#adapters.has(id) ? id : null;
  }

  all(): PMSAdapter[] {
    return [...this.#adapters.values()];
  }

  listDescriptors(): AdapterDescriptor[] {
    return this.all().map((adapter) => adapter.descriptor);
  }

  /** Those that work the practice software's own windows, and so can tell whether it runs here. */
  listCuaDriveableAdapterIds(): string[] {
    return this.all()
      .filter(({ runCuaPopularTask, descriptor: { capabilities } }) =>
        Boolean(runCuaPopularTask || (capabilities.canDetect && !capabilities.needsCredentials)),
      )
      .map((adapter) => adapter.descriptor.id);
  }
}

/** Open Dental by its database, for those who need more of it than an adapter offers. */
export const openDental = new OpenDentalAdapter();

export const adapterRegistry = new AdapterRegistry();
adapterRegistry.register(new ClipboardAdapter());
adapterRegistry.register(openDental);
adapterRegistry.register(new OpenDentalCUAAdapter());
adapterRegistry.register(new DentrixCUAAdapter());
adapterRegistry.register(new EaglesoftCUAAdapter());
adapterRegistry.register(new MedesyncCUAAdapter());
const registered = new Set(adapterRegistry.listDescriptors().map(({ id }) => id));
for (const row of resolveUniversalAdapterIds(process.env.CORVANE_UNIVERSAL_PMS_IDS, registered)) {
  // Its descriptor would read the skill library, while the program is still loading.
  adapterRegistry.register(new UniversalCUAAdapter(row), row.adapterId);
}
