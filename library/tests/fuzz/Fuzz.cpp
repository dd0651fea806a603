/// Feeds readers of outside input with broken variants of good inputs. Whatever a reader does except to read or to
/// throw is a fault: run this under the sanitizers.
///
///     fuzz                                  every reader, each seed cut at every byte and changed at every byte
///     fuzz NAME SECONDS [SEED FILE...]      random changes for that long, of the reader's own seeds and these
///     fuzz NAME 0 INPUT FILE...             these inputs as they are
///
/// The input that ends the program lies in the file fuzz.PROCESS.input of the working folder.

#include "FuzzTarget.h"
#include "QvPlatform/Log.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <iterator>
#include <random>
#include <stdexcept>
#include <sys/mman.h>
#include <sys/time.h>
#include <unistd.h>

/// Readers must take memory for the bytes that an input holds, not for the size that it announces. So the program ends
/// when a reader asks for more than 64 MB at once, unless it uses `new (std::nothrow)`, which then answers null.
extern "C" char const* __asan_default_options()
{
    return "max_allocation_size_mb=64:allocator_may_return_null=1";
}

namespace {

/// Seconds of work, not of waiting for a busy machine.
constexpr itimerval kLongestRun{{0, 0}, {20, 0}};
constexpr std::size_t kLongestInput = 1 << 20;

/// Whether an error in the log throws, as it does while an application exists.
bool sErrorsThrow = true;

void onLog(Qv::eLogLevel level, char const* format, va_list)
{
    if (sErrorsThrow && level <= Qv::eLogError) {
        throw std::runtime_error(format);
    }
}

/// Keeps the input that is being read in a file, which also survives the end of this process.
class CurrentInput
{
public:
    CurrentInput()
    {
        int const file = ::open(m_name.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0644);
        if (file < 0 || ::ftruncate(file, kLongestInput) != 0) {
            throw std::runtime_error("cannot write the file " + m_name);
        }
        m_memory = static_cast<char*>(::mmap(nullptr, kLongestInput, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0));
        m_file = file;
    }

    /// The run ended well: removes the file.
    ~CurrentInput() { ::unlink(m_name.c_str()); }

    void set(std::string const& input)
    {
        if (::ftruncate(m_file, static_cast<off_t>(std::max<std::size_t>(input.size(), 1))) == 0) {
            std::memcpy(m_memory, input.data(), input.size());
        }
    }

private:
    std::string const m_name = "fuzz." + std::to_string(::getpid()) + ".input";
    int m_file;
    char* m_memory;
};

class Runs
{
public:
    explicit Runs(FuzzTarget const& target)
        : m_target(target)
    {
    }

    /// Whether the reader took the input.
    bool read(std::string const& input)
    {
        m_current.set(input);
        ::setitimer(ITIMER_PROF, &kLongestRun, nullptr);
        ++m_count;
        try {
            m_target.read(input);
            ++m_accepted;
            return true;
        } catch (std::exception const&) {
            return false;
        }
    }

    ~Runs() { std::cout << m_target.name << ": " << m_count << " inputs, " << m_accepted << " accepted\n"; }

private:
    FuzzTarget const& m_target;
    CurrentInput m_current;
    std::size_t m_count = 0;
    std::size_t m_accepted = 0;
};

void breakEverywhere(FuzzTarget const& target)
{
    Runs runs(target);
    for (std::string const& seed : target.makeSeeds()) {
        if (!runs.read(seed)) {
            throw std::runtime_error(std::string(target.name) + " does not accept its own seed");
        }
        for (std::size_t position = 0; position < seed.size(); ++position) {
            runs.read(seed.substr(0, position));
            for (int const change : {0x01, 0x10, 0x80, 0xff}) {
                std::string broken = seed;
                broken[position] = static_cast<char>(broken[position] ^ change);
                runs.read(broken);
            }
        }
    }
}

class Mutator
{
public:
    explicit Mutator(std::vector<std::string> const& seeds)
        : m_inputs(seeds)
    {
    }

    std::string make()
    {
        std::string input = pick(m_inputs);
        for (std::size_t changes = 1 + random(4); changes > 0; --changes) {
            change(input);
        }
        input.resize(std::min(input.size(), kLongestInput));
        return input;
    }

    /// Inputs that were accepted though broken lead deeper.
    void keep(std::string const& input)
    {
        constexpr std::size_t kMostInputs = 2000;
        if (m_inputs.size() < kMostInputs) {
            m_inputs.push_back(input);
        }
    }

private:
    std::size_t random(std::size_t end) { return std::uniform_int_distribution<std::size_t>(0, end - 1)(m_random); }

    template <class T>
    T const& pick(std::vector<T> const& from)
    {
        return from[random(from.size())];
    }

    void change(std::string& input)
    {
        if (input.empty()) {
            return;
        }
        std::size_t const position = random(input.size());
        std::size_t const length = 1 + random(std::min<std::size_t>(input.size() - position, 40));
        switch (random(6)) {
        case 0:
            input[position] = static_cast<char>(random(256));
            break;
        case 1:
            overwriteNumber(input, position);
            break;
        case 2:
            input.erase(position, length);
            break;
        case 3:
            input.insert(random(input.size()), input.substr(position, length));
            break;
        case 4: {
            std::string const& other = pick(m_inputs);
            if (!other.empty()) {
                std::size_t const start = random(other.size());
                input.replace(position, length, other, start, 1 + random(60));
            }
            break;
        }
        case 5:
            input.resize(position);
            break;
        }
    }

    void overwriteNumber(std::string& input, std::size_t position)
    {
        static std::vector<long> const kNumbers = {0, 1, 2, 3, 4, 8, 16, 127, 128, 255, 1000, 32767, 65535, 1 << 20,
            0x7fffffff, 0xffffffff, 1L << 40, 1L << 61, -1, -2, std::numeric_limits<long>::max()};
        long const number = pick(kNumbers);
        std::size_t const size = std::size_t(1) << random(4);
        std::memcpy(&input[position], &number, std::min(size, input.size() - position));
    }

    std::mt19937_64 m_random{std::random_device()()};
    std::vector<std::string> m_inputs;
};

void breakAtRandom(FuzzTarget const& target, std::vector<std::string> const& seeds, std::chrono::seconds duration)
{
    Runs runs(target);
    Mutator mutator(seeds);
    auto const end = std::chrono::steady_clock::now() + duration;
    while (std::chrono::steady_clock::now() < end) {
        sErrorsThrow = !sErrorsThrow;
        std::string const input = mutator.make();
        if (runs.read(input)) {
            mutator.keep(input);
        }
    }
}

std::vector<std::string> readFiles(int count, char** names)
{
    std::vector<std::string> contents;
    for (char** name = names; name != names + count; ++name) {
        std::ifstream file(*name, std::ios::binary);
        contents.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return contents;
}

int run(int count, char** arguments)
{
    if (count == 1) {
        for (FuzzTarget const* const target : FuzzTarget::all()) {
            breakEverywhere(*target);
        }
        return EXIT_SUCCESS;
    }
    std::string const name = arguments[1];
    for (FuzzTarget const* const target : FuzzTarget::all()) {
        if (name == target->name) {
            int const seconds = count > 2 ? std::atoi(arguments[2]) : 60;
            std::vector<std::string> inputs = readFiles(std::max(count - 3, 0), arguments + 3);
            if (seconds == 0) {
                Runs runs(*target);
                std::for_each(inputs.begin(), inputs.end(), [&](std::string const& input) { runs.read(input); });
            } else {
                std::vector<std::string> const seeds = target->makeSeeds();
                inputs.insert(inputs.end(), seeds.begin(), seeds.end());
                breakAtRandom(*target, inputs, std::chrono::seconds(seconds));
            }
            return EXIT_SUCCESS;
        }
    }
    std::cerr << "no reader is called " << name << ". There are:\n";
    for (FuzzTarget const* const target : FuzzTarget::all()) {
        std::cerr << "  " << target->name << '\n';
    }
    return EXIT_FAILURE;
}

} // namespace

int main(int count, char** arguments)
{
    Qv::LogSetLevel(Qv::eLogError);
    Qv::LogSetHandler(&onLog);
    try {
        return run(count, arguments);
    } catch (std::exception const& error) {
        std::cerr << error.what() << '\n';
        return EXIT_FAILURE;
    }
}
