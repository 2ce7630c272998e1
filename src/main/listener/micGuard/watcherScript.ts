// A process of its own asks Core Audio, since a stuck sound driver would else stop the whole program.

const FLOOR_PERCENT = 85;
export const TARGET_PERCENT = 100;
const POLL_SECONDS = 5;

/**
 * In ASCII: Windows PowerShell reads a file without a mark in the computer's own code page. Methods are found by their
 * place in an interface, so those that aren't used stand there as numbered slots.
 */
export const WATCHER_SCRIPT = `param([int]$Floor = ${FLOOR_PERCENT}, [int]$Target = ${TARGET_PERCENT}, [int]$Seconds = ${POLL_SECONDS})
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false

Add-Type -TypeDefinition @'
using System;
using System.Runtime.InteropServices;

[ComImport, Guid("BCDE0395-E52F-467C-8E3D-C4579291692E")] class DeviceEnumerator { }

[ComImport, Guid("A95664D2-9614-4F35-A746-DE8DB63617E6"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IDevices {
  void Slot3();
  [PreserveSig] int GetDefaultAudioEndpoint(int flow, int role, out IDevice device);
}

[ComImport, Guid("D666063F-1587-4E43-81F1-B948E807363F"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IDevice {
  [PreserveSig] int Activate(ref Guid id, int context, IntPtr options, out IVolume volume);
  [PreserveSig] int OpenPropertyStore(int access, out IProperties properties);
}

[ComImport, Guid("886D8EEB-8CF2-4446-8D02-CDBA1DBDCF99"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IProperties {
  void Slot3(); void Slot4();
  [PreserveSig] int GetValue(ref PropertyKey key, out PropertyValue value);
}

[ComImport, Guid("5CDF2C82-841E-4546-9722-0CF74078229A"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface IVolume {
  void Slot3(); void Slot4(); void Slot5(); void Slot6();
  [PreserveSig] int SetMasterVolumeLevelScalar(float level, ref Guid context);
  void Slot8();
  [PreserveSig] int GetMasterVolumeLevelScalar(out float level);
  void Slot10(); void Slot11(); void Slot12(); void Slot13();
  [PreserveSig] int SetMute(int mute, ref Guid context);
  [PreserveSig] int GetMute(out int mute);
}

[StructLayout(LayoutKind.Sequential)] public struct PropertyKey { public Guid Set; public int Id; }
[StructLayout(LayoutKind.Explicit, Size = 24)]
public struct PropertyValue { [FieldOffset(0)] public short Kind; [FieldOffset(8)] public IntPtr Text; }

public class Microphone {
  public string Name;
  public int Percent;
  public bool Muted;
  IVolume volume;

  [DllImport("ole32.dll")] static extern int PropVariantClear(ref PropertyValue value);

  static void Check(int result, string step) {
    if (result < 0) throw new Exception(step + " (0x" + result.ToString("X8") + ")");
  }

  public static Microphone Read() {
    const int capture = 1, console = 0, inProcess = 1, wideText = 31;
    Microphone found = new Microphone();
    IDevice device; IProperties properties; PropertyValue name; float level; int mute;
    Check(((IDevices)new DeviceEnumerator()).GetDefaultAudioEndpoint(capture, console, out device), "No microphone was found");
    PropertyKey friendlyName = new PropertyKey { Set = new Guid("A45C254E-DF1C-4EFD-8020-67D146A850E0"), Id = 14 };
    Check(device.OpenPropertyStore(0, out properties), "The microphone's name could not be read");
    Check(properties.GetValue(ref friendlyName, out name), "The microphone's name could not be read");
    found.Name = name.Kind == wideText ? Marshal.PtrToStringUni(name.Text) : "";
    PropVariantClear(ref name);
    Guid id = typeof(IVolume).GUID;
    Check(device.Activate(ref id, inProcess, IntPtr.Zero, out found.volume), "The level could not be reached");
    Check(found.volume.GetMasterVolumeLevelScalar(out level), "The level could not be read");
    Check(found.volume.GetMute(out mute), "The mute switch could not be read");
    found.Percent = (int)Math.Round(level * 100.0);
    found.Muted = mute != 0;
    return found;
  }

  public void Restore(float level) {
    Guid nobody = Guid.Empty;
    Check(volume.SetMasterVolumeLevelScalar(level, ref nobody), "The level could not be set");
    Check(volume.SetMute(0, ref nobody), "The microphone could not be unmuted");
  }
}
'@

while ($true) {
  try {
    $mic = [Microphone]::Read()
    $low = $mic.Percent -lt $Floor -or $mic.Muted
    if ($low) { $mic.Restore($Target / 100) }
    $line = @{ kind = 'status'; device = $mic.Name; volumePercent = $mic.Percent; muted = $mic.Muted; corrected = $low }
  } catch {
    $line = @{ kind = 'error'; message = $_.Exception.GetBaseException().Message }
  }
  [Console]::Out.WriteLine((ConvertTo-Json $line -Compress))
  Start-Sleep -Seconds $Seconds
}
`;
