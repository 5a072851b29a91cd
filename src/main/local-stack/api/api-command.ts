// Builds the command line of the local API: a native executable, or a Java archive with its runtime image.
import { dirname, join } from "node:path";
import { WIN32_EXE_EXT } from "../../../shared/constants.ts";
import type { AppConfig } from "../../../shared/contract/index.ts";
import type { PathResolver } from "../paths.ts";

export interface LocalApiCommand {
  runtime: "jlink" | "native-image";
  command: string;
  args: string[];
  cwd: string;
  /** What the runtime needs to find its own files. The API inherits no other variable. */
  env: Record<string, string>;
}

export type ApiCommandConfig = Pick<
  AppConfig,
  "localApiRuntime" | "localApiExecutablePath" | "localApiJarPath" | "localApiArgs" | "localJavaHome"
>;

const DEFAULT_JVM_ARGS = [
  "-Xmx4g",
  "-XX:+UseG1GC",
  "-XX:MaxGCPauseMillis=200",
  "-XX:+ParallelRefProcEnabled",
  "-Donnx.directml.enable=false",
];

export function resolveApiCommand(config: ApiCommandConfig, resolvePath: PathResolver): LocalApiCommand {
  const { localApiExecutablePath: executable, localApiJarPath: jar } = config;
  const args = config.localApiArgs.filter((arg) => !arg.startsWith("--server.port="));

  if ((config.localApiRuntime || inferRuntime(config)) === "native-image") {
    if (!executable) throw new Error("localApiRuntime='native-image' requires localApiExecutablePath");
    const jvmArg = args.find((arg) => /^-[XD]/.test(arg));
    if (jvmArg)
      throw new Error(`JVM argument '${jvmArg}' cannot be used with localApiRuntime='native-image'`);
    const command = resolvePath(executable);
    const cwd = dirname(command);
    return { runtime: "native-image", command, args, cwd, env: nativeImageRuntimeEnv(cwd) };
  }

  const javaHome = resolvePath(config.localJavaHome);
  const env = javaRuntimeEnv(javaHome);
  if (jar) {
    const java = process.platform === "win32" ? `java${WIN32_EXE_EXT}` : "java";
    const command = javaHome ? join(javaHome, "bin", java) : "java";
    const archive = resolvePath(jar);
    const jarArgs = [...DEFAULT_JVM_ARGS, "-jar", archive, ...args];
    return { runtime: "jlink", command, args: jarArgs, cwd: dirname(archive), env };
  }
  if (!executable) {
    throw new Error(
      "localApiRuntime='jlink' requires localApiJarPath or a Java launcher in localApiExecutablePath",
    );
  }
  const command = resolvePath(executable);
  return { runtime: "jlink", command, args, cwd: dirname(command), env };
}

function inferRuntime(config: ApiCommandConfig): LocalApiCommand["runtime"] {
  const { localApiExecutablePath: executable, localApiJarPath: jar } = config;
  if (executable && jar) {
    throw new Error(
      "Both localApiExecutablePath and localApiJarPath are configured; set localApiRuntime to 'native-image' or 'jlink'",
    );
  }
  if (!executable && !jar) throw new Error("Local mode requires localApiExecutablePath or localApiJarPath");
  return jar || config.localJavaHome ? "jlink" : "native-image";
}

function javaRuntimeEnv(javaHome: string): Record<string, string> {
  return javaHome ? { JAVA_HOME: javaHome, PATH: join(javaHome, "bin") } : {};
}

function nativeImageRuntimeEnv(folder: string): Record<string, string> {
  if (process.platform === "win32") return { PATH: folder };
  return process.platform === "darwin" ? { DYLD_LIBRARY_PATH: folder } : { LD_LIBRARY_PATH: folder };
}
