// The bridge that the desktop program exposes to its web view.

type Envelope = { ok: boolean; error?: string };

interface DesktopBridge {
  triggerLogin(): Promise<Envelope>;
  logout(): Promise<Envelope>;
  getLanguage(): Promise<string>;
  onLanguageChanged(callback: (language: string) => void): () => void;
  createCapillaroscopyWithCamera(request: {
    organizationId: string;
    projectId?: string;
    folderId?: string;
  }): Promise<Envelope>;
  loadCapillaroscopyWithCamera(request: {
    organizationId: string;
    submissionId: string;
    finger?: string;
    fingerSector?: string;
  }): Promise<Envelope>;
  onNavigate(callback: (route: string) => void): () => void;
  reportNavigation(report: { path: string; ok: boolean; error?: string }): Promise<Envelope>;
}

/** Undefined in an ordinary browser. */
export const desktop = (globalThis as { OrbelleDesktopAPI?: DesktopBridge }).OrbelleDesktopAPI;

/** Turns a failed envelope into a rejection. */
export async function succeeded(request: Promise<Envelope> | undefined): Promise<void> {
  const envelope = await request;
  if (!envelope?.ok) throw new Error(envelope?.error);
}
